/*
 * Draws a button that opens the emoji picker and passes the picked emoji to its owner. The first
 * pointer entry asks the core for the emoji sections and keeps the faces among them; each entry
 * then puts another face into state. That face shows only while the button is pointed at, but it
 * stays in state afterwards, so that its silhouette can take the place of the plain glyph. A click
 * measures the button and stores an anchor, whose presence is also what mounts the picker.
 */
import { type PointerEvent, type ReactNode, useRef, useState } from "react";
import { Logger } from "../../../shared/log.ts";
import type { CardAnchor } from "../cards/placing.ts";
import { Tooltip } from "../cards/tooltip.tsx";
import { usePointed } from "../cards/use-pointed.ts";
import { classNames } from "../class-names.ts";
import ring from "../focus/focus-ring.module.css";
import { Glyph } from "../glyphs/glyph.tsx";
import { lateView } from "../late-view.tsx";
import styles from "./emoji-button.module.css";
import { buttonFaces, nextFace } from "./emoji-faces.ts";
import { useSilhouette } from "./silhouette.ts";
import type { EmojiRequests } from "./use-emoji-picker.ts";

const EmojiPicker = lateView(async () => (await import("./emoji-picker.tsx")).EmojiPicker);

const logger = new Logger("common/controls/emoji/emoji-button");

const LABEL = "Select emoji";

interface EmojiButtonProps {
  readonly core: EmojiRequests;
  /** Takes the picked emoji once the picker has closed. */
  readonly onPick: (emoji: string) => void;
  /** An emoji that the site holds; the button shows it in place of its own faces. */
  readonly chosen?: string | undefined;
  readonly disabled?: boolean | undefined;
  /** "Plain" is the button inside a field's frame: a glyph without faces. */
  readonly look?: "Faces" | "Plain" | undefined;
}

/** Opens the emoji picker beside a text. Under the pointer it shows another face each time, and then its silhouette. */
export function EmojiButton({ core, onPick, chosen, disabled = false, look = "Faces" }: EmojiButtonProps) {
  const button = useRef<HTMLButtonElement>(null);
  // Undefined until a read succeeds, so a failed read is tried again on the next entry. An empty
  // list counts as read.
  const faces = useRef<readonly string[]>(undefined);
  // Doubles as the open state: the picker is open exactly while there is an anchor.
  const [anchor, setAnchor] = useState<CardAnchor>();
  const { pointed, ...pointing } = usePointed();
  const [face, setFace] = useState<string>();
  const silhouette = useSilhouette(face);
  const isOpen = anchor !== undefined;

  // The updater form reads the face current at that moment, which matters when the sections arrive
  // long after the pointer entered.
  const showNextFace = (among: readonly string[]): void =>
    setFace((previous) => nextFace(among, previous, Math.random()));

  const enter = (event: PointerEvent): void => {
    pointing.onPointerEnter(event);
    if (disabled || look === "Plain") return;
    if (faces.current) {
      showNextFace(faces.current);
      return;
    }
    core.emojiSections().then(
      (sections) => {
        // Entries made before the first answer each send a request. Only the first answer to
        // arrive sets the faces; a later one would otherwise change the face again.
        if (faces.current) return;
        faces.current = buttonFaces(sections);
        showNextFace(faces.current);
      },
      (error: unknown) => logger.warn("the emoji button's faces could not be read", { error }),
    );
  };

  const toggle = (): void => {
    // Measured at each click, because the button may have moved since the last opening.
    const target = button.current?.getBoundingClientRect();
    if (isOpen || !target) setAnchor(undefined);
    else setAnchor({ kind: look === "Faces" ? "AboveRightEdge" : "AboveLeftEdge", target });
  };

  return (
    <>
      <Tooltip text={LABEL} placement="Above" shut={isOpen}>
        <button
          ref={button}
          type="button"
          aria-label={LABEL}
          aria-expanded={isOpen}
          disabled={disabled}
          className={classNames(styles.button, look === "Plain" ? styles.plain : styles.faces, ring.ring)}
          onPointerEnter={enter}
          onPointerLeave={pointing.onPointerLeave}
          onClick={toggle}
        >
          <ButtonFace emoji={chosen ?? (pointed && !disabled ? face : undefined)} silhouette={silhouette} />
        </button>
      </Tooltip>
      {anchor && (
        <EmojiPicker
          core={core}
          mode="Insert"
          anchor={anchor}
          opener={button}
          onPick={(emoji) => {
            setAnchor(undefined);
            onPick(emoji);
          }}
          onClose={() => setAnchor(undefined)}
        />
      )}
    </>
  );
}

interface ButtonFaceProps {
  readonly emoji: string | undefined;
  readonly silhouette: string | undefined;
}

/**
 * An empty `chosen` is not nullish, so it keeps the hover face away and still falls through to the
 * silhouette or the glyph here.
 */
function ButtonFace({ emoji, silhouette }: ButtonFaceProps): ReactNode {
  if (emoji) {
    return (
      <span aria-hidden="true" className={styles.face}>
        {emoji}
      </span>
    );
  }
  if (!silhouette) return <Glyph name="Smiley" />;
  return <span aria-hidden="true" className={styles.silhouette} style={{ maskImage: `url("${silhouette}")` }} />;
}
