/*
 * Draws the round picture of a group as it would be saved and turns the reader's actions into
 * choices for the owner. The size picks one of two editors, which share the rule for the shown
 * address, the circle and the reading of a picked file. A picked file goes through `picking.pick`,
 * whose callback hands a "Chosen" to `onChange`; the circle changes only when the owner passes
 * that choice back as `picture`. The editors themselves keep no more than whether their menu or
 * dialogue is open.
 */
import { type CSSProperties, useEffect, useRef, useState } from "react";
import type { Core } from "../../core/core.ts";
import type { ObjectUrls } from "../../core/object-urls.ts";
import type { TargetBox } from "../cards/placing.ts";
import { classNames } from "../class-names.ts";
import ring from "../focus/focus-ring.module.css";
import { Glyph } from "../glyphs/glyph.tsx";
import { Menu } from "../menus/menu.tsx";
import { menuItem } from "../menus/menu-entries.ts";
import { AVATAR_SIZES } from "../people/face-geometry.ts";
import { ChangePictureDialog } from "./change-picture-dialog.tsx";
import { type PictureChoice, usePicturePicking } from "./picture-choice.ts";
import { PictureFileField } from "./picture-file-field.tsx";
import styles from "./round-picture-editor.module.css";

type EditorSize = "Compact" | "Large";

const DRAWN_SIZES: Readonly<Record<EditorSize, number>> = {
  Compact: AVATAR_SIZES.GroupNew,
  Large: AVATAR_SIZES.GroupEdit,
};

interface EditorProps {
  readonly core: Pick<Core, "uploadLimit">;
  /** Names the editor, its menu and its dialogue. */
  readonly title: string;
  /**
   * Keep the same object until the choice really changes: a new one, even with equal content,
   * makes a file that is still being read count no longer.
   */
  readonly picture: PictureChoice;
  /** The saved picture as drawn. */
  readonly savedUrl?: string | undefined;
  readonly urls: ObjectUrls;
  readonly disabled: boolean;
  /**
   * Called with "Chosen" or "Removed", never with "Kept": going back to the saved picture is up to
   * the owner.
   */
  readonly onChange: (choice: PictureChoice) => void;
  readonly className?: string | undefined;
}

interface RoundPictureEditorProps extends EditorProps {
  /** The compact editor opens a menu, the large one a dialogue. */
  readonly size: EditorSize;
}

/** Shows a group's picture to be saved and lets the reader choose another. The choice is its owner's to keep. */
export function RoundPictureEditor({ size, ...editor }: RoundPictureEditorProps) {
  // These are two component types, so a change of `size` mounts a fresh editor: an open menu or
  // dialogue closes and a file still being read is dropped.
  return size === "Compact" ? <CompactEditor {...editor} /> : <LargeEditor {...editor} />;
}

/**
 * The cast is needed because `CSSProperties` knows no custom properties.
 */
const sizeStyle = (size: EditorSize): CSSProperties =>
  ({ "--picture-size": `${DRAWN_SIZES[size]}px` }) as CSSProperties;

function shownUrlOf(choice: PictureChoice, savedUrl: string | undefined): string | undefined {
  switch (choice.kind) {
    case "Kept":
      return savedUrl;
    case "Chosen":
      return choice.picture.previewUrl;
    // The saved address is passed over even though it is still there, so that the placeholder
    // shows before the removal is saved.
    case "Removed":
      return undefined;
  }
}

/** A file that is still being read no longer counts once the owner has another choice. */
function useEditorPicking(core: EditorProps["core"], urls: ObjectUrls, picture: PictureChoice) {
  // The effect does nothing when it is set up: it returns `forget` as its clean-up, which React
  // runs before the next change of `picking` or `picture` and when the editor unmounts.
  const picking = usePicturePicking(core, urls);
  // biome-ignore lint/correctness/useExhaustiveDependencies(picture): a file that is still being read no longer counts then.
  useEffect(() => picking.forget, [picking, picture]);
  return picking;
}

function PictureCircle({ url }: { readonly url: string | undefined }) {
  if (url) {
    return (
      <span className={styles.circle}>
        <img src={url} alt="" draggable={false} className={styles.picture} />
      </span>
    );
  }
  return (
    <span data-placeholder="" className={classNames(styles.circle, styles.placeholder)}>
      <Glyph name="UsersStaggered" />
    </span>
  );
}

function CompactEditor({ core, title, picture, savedUrl, urls, disabled, onChange, className }: EditorProps) {
  const pencil = useRef<HTMLButtonElement>(null);
  const field = useRef<HTMLInputElement>(null);
  // The pencil's box as measured at the click, which also serves as the open state: undefined
  // means that the menu is closed.
  const [target, setTarget] = useState<TargetBox>();
  const picking = useEditorPicking(core, urls, picture);
  const url = shownUrlOf(picture, savedUrl);

  // The file field is drawn beside the menu, not inside it, so it outlives a menu that closes and
  // can still report the picked file.
  const entries = [menuItem("upload", "Upload Image", () => field.current?.click())];
  // Offered only while a picture is shown: after a removal, or for "Kept" without a saved picture,
  // `url` is undefined and the upload stays the only entry.
  if (url) entries.push(menuItem("remove", "Remove Image", () => onChange({ kind: "Removed" })));

  return (
    <div
      data-round-picture=""
      style={sizeStyle("Compact")}
      className={classNames(styles.editor, styles.compact, disabled && styles.disabled, className)}
    >
      <PictureCircle url={url} />
      <button
        ref={pencil}
        type="button"
        aria-label={title}
        aria-haspopup="menu"
        aria-expanded={target !== undefined}
        disabled={disabled}
        className={classNames(styles.badge, ring.ring)}
        onClick={({ currentTarget }) => setTarget(target ? undefined : currentTarget.getBoundingClientRect())}
      >
        <Glyph name="PencilSimple" />
      </button>
      <PictureFileField
        ref={field}
        onPick={(file) => picking.pick(file, (chosen) => onChange({ kind: "Chosen", picture: chosen }))}
      />
      {target && (
        <Menu
          entries={entries}
          anchor={{ kind: "UnderLeftEdge", target }}
          label={title}
          width="Menu"
          opener={pencil}
          onClose={() => setTarget(undefined)}
        />
      )}
    </div>
  );
}

/**
 * The whole picture is the button here, so the badge is a mere span: a button can't hold another
 * one. Removal isn't offered in this editor.
 */
function LargeEditor({ core, title, picture, savedUrl, urls, disabled, onChange, className }: EditorProps) {
  const [isOpen, setIsOpen] = useState(false);
  const picking = useEditorPicking(core, urls, picture);
  return (
    <>
      <button
        type="button"
        data-round-picture=""
        aria-label={title}
        disabled={disabled}
        style={sizeStyle("Large")}
        className={classNames(styles.editor, styles.large, ring.ring, className)}
        onClick={() => setIsOpen(true)}
      >
        <PictureCircle url={shownUrlOf(picture, savedUrl)} />
        <span className={styles.badge}>
          <Glyph name="PencilSimple" />
        </span>
      </button>
      {isOpen && (
        <ChangePictureDialog
          title={title}
          onPick={(file) => {
            // Closing first is harmless to the pick, as `picking` belongs to this component and
            // not to the dialogue that unmounts.
            setIsOpen(false);
            picking.pick(file, (chosen) => onChange({ kind: "Chosen", picture: chosen }));
          }}
          onClose={() => setIsOpen(false)}
        />
      )}
    </>
  );
}
