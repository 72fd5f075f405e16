/*
 * Draws the message that a question is about, in one of two sizes. `previewsOf` binds what stays
 * the same for one question and gives back a function that turns an item and a size into a
 * `MessagePreview`. Reveals run through a merged object that reads both the view behind the
 * question and the preview's own state, and writes to both. Pictures appear only if a source came
 * along.
 */
import { type ReactNode, useMemo } from "react";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { deviceSize, fitted } from "../../core/pictures/picture-sizes.ts";
import type { System } from "../../core/system.ts";
import { classNames } from "../class-names.ts";
import { copyOrSay } from "../menus/clipboard-copy.ts";
import { SenderAvatar } from "../people/sender-avatar.tsx";
import { FramedPicture } from "../pictures/framed-picture.tsx";
import type { PictureSource } from "../pictures/picture-source.ts";
import { headerTime } from "../time-texts.ts";
import { useToast } from "../toasts/use-toast.ts";
import { isWordless, oneLineText } from "./message-item.ts";
import styles from "./message-preview.module.css";
import { MessageText } from "./message-text.tsx";
import { type SpoilerReveals, useSpoilerReveals } from "./spoiler-reveals.ts";

export type PreviewSize = "Timeline" | "Small";

/** Draws the message that a question is about. */
export type PreviewOf = (item: MessageItem, size: PreviewSize) => ReactNode;

/**
 * In CSS pixels: what `fitted` makes of these bounds becomes the frame's width and height as it
 * is.
 */
const PREVIEW_BOUND = { width: 240, height: 120 };

interface PreviewSources {
  readonly nowMs: number;
  /**
   * Those of the view behind the question, as they stood when the preview was made.
   */
  readonly reveals: SpoilerReveals;
  readonly system: Pick<System, "copyText">;
  /** Without them a picture is shown by its name alone. */
  readonly pictures?: PictureSource | undefined;
}

interface MessagePreviewProps extends PreviewSources {
  readonly item: MessageItem;
  readonly size: PreviewSize;
}

/** A message as a question shows it, without anything to press but its spoilers and code. */
function MessagePreview({ item, size, nowMs, reveals, system, pictures }: MessagePreviewProps) {
  const toast = useToast();
  // The preview was made with the question, and hears of nothing that is revealed behind it.
  const own = useSpoilerReveals(false);
  // Rebuilt only when one of the two sources changes, as `MessageText` derives its run places from
  // this object's identity.
  const shown = useMemo(
    () => ({
      isRevealed: (key: string) => reveals.isRevealed(key) || own.isRevealed(key),
      reveal: (key: string) => {
        // The own state makes the preview draw again; the call after it opens the same spoiler in
        // the view behind, under the same key.
        own.reveal(key);
        reveals.reveal(key);
      },
    }),
    [reveals, own],
  );
  // Handing this over is what gives code blocks their copy button. No opener for links is handed
  // over, so they lead nowhere.
  const copyCode = (text: string) => void copyOrSay(system, toast, text, "The code could not be copied.");
  return (
    <div data-size={size} className={classNames(styles.preview, size === "Small" && styles.small)}>
      <SenderAvatar item={item} />
      <div className={styles.message}>
        <div className={styles.header}>
          <span className={styles.name}>{item.senderName}</span>
          {item.timestampMs !== undefined && <time className={styles.time}>{headerTime(item.timestampMs, nowMs)}</time>}
        </div>
        <div className={classNames(styles.text, item.kind === "Redacted" && styles.deleted)}>
          {isWordless(item) ? (
            oneLineText(item)
          ) : (
            <MessageText item={item} reveals={shown} faded={false} onCopyCode={copyCode} />
          )}
        </div>
        {pictures && <PreviewPicture item={item} pictures={pictures} />}
      </div>
    </div>
  );
}

/** Several pictures that were sent together differ by their looks, and hardly by their names. */
function PreviewPicture({
  item: { itemId, media },
  pictures,
}: Pick<MessagePreviewProps, "item"> & { readonly pictures: PictureSource }) {
  // A message without media has no kind to compare and ends here too.
  if (media?.kind !== "Image" && media?.kind !== "Sticker") return null;
  const size = fitted(media, PREVIEW_BOUND);
  // The source is asked with the screen's pixel ratio counted in, while the frame keeps its CSS
  // size.
  const asked = deviceSize(size, window.devicePixelRatio);
  const picture = pictures(itemId, asked.width, asked.height);
  return (
    <div className={styles.picture} style={{ width: size.width, height: size.height }}>
      <FramedPicture picture={picture} label={media.filename} fill="Fit" />
    </div>
  );
}

/**
 * `nowMs` is fixed by this call, so header times don't move on while the question stays open.
 */
export function previewsOf(sources: PreviewSources): PreviewOf {
  return (item, size) => <MessagePreview item={item} size={size} {...sources} />;
}
