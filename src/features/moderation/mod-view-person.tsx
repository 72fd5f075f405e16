/*
 * Draws the member's card: face, names, a close button and a row of four actions. Message and Copy
 * ID can be used at once, while Kick and Ban depend on the rights that the parent passes down once
 * they are read. Both go through the same asking step, which gets the dialogs and toasts of this
 * component. The cell decides itself whether a press goes through, so callers hand over their
 * action unguarded.
 */
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../common/controls/class-names.ts";
import { useDialogLayer } from "../../common/controls/dialogs/use-dialog-layer.ts";
import ring from "../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import type { GlyphName } from "../../common/controls/glyphs/icons.ts";
import { copyUserId } from "../../common/controls/menus/clipboard-copy.ts";
import { AVATAR_SIZES } from "../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../common/controls/people/face-picture.tsx";
import { PersonWords } from "../../common/controls/people/person-words.tsx";
import { moderateAfterAsking } from "../../common/controls/person-menus/moderating.ts";
import { mayBan, mayKick } from "../../common/controls/person-menus/use-person-moderation.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace, PersonRights } from "../../shared/core-port/people.ts";
import type { ModViewHost } from "./mod-view-host.ts";
import styles from "./mod-view-person.module.css";
import { hindranceOf } from "./mod-view-words.ts";

interface ModViewPersonProps {
  readonly host: ModViewHost;
  readonly person: PersonFace;
  readonly roomId: RoomId;
  /** Absent until they are read. */
  readonly rights: PersonRights | undefined;
  /**
   * Called as it is by the Message cell, which is enabled whatever the rights are.
   */
  readonly onMessage: () => void;
  readonly onClose: () => void;
}

/** The card of the member with what can be done at once. */
export function ModViewPerson({ host, person, roomId, rights, onMessage, onClose }: ModViewPersonProps) {
  const { core, system } = host;
  const dialogs = useDialogLayer();
  const toast = useToast();
  // Without rights, Kick and Ban are disabled and give no reason, as hindranceOf has none to tell
  // yet. With canKick false but outranks and moderates true, Kick says "They are not in this
  // room."
  return (
    <section aria-label={person.displayName} className={styles.card}>
      <header className={styles.head}>
        <FacePicture face={person} size={AVATAR_SIZES.Preview} />
        <PersonWords person={person} isTitle />
        <Tooltip text="Close" placement="Above">
          <IconButton label="Close" icon="X" onClick={() => onClose()} />
        </Tooltip>
      </header>
      <div role="group" aria-label="Actions" className={styles.cells}>
        <Cell icon="ChatCircle" label="Message" enabled onPress={onMessage} />
        <Cell
          icon="UserMinus"
          label="Kick"
          enabled={rights !== undefined && mayKick(rights)}
          hindrance={hindranceOf(rights, "canKick")}
          onPress={() => void moderateAfterAsking(core, dialogs, toast, roomId, "Kick", person)}
        />
        <Cell
          icon="Gavel"
          label="Ban"
          enabled={rights !== undefined && mayBan(rights)}
          hindrance={hindranceOf(rights, "canBan")}
          onPress={() => void moderateAfterAsking(core, dialogs, toast, roomId, "Ban", person)}
        />
        <Cell icon="IdSquare" label="Copy ID" enabled onPress={() => void copyUserId(system, toast, person.userId)} />
      </div>
    </section>
  );
}

interface CellProps {
  readonly icon: GlyphName;
  readonly label: string;
  /**
   * Separate from the hindrance, since a cell can be disabled while its reason is still unknown.
   */
  readonly enabled: boolean;
  /** Why it is not enabled. */
  readonly hindrance?: string | undefined;
  readonly onPress: () => void;
}

/** An action as a glyph. One that can't be taken keeps the focus, and says why. */
function Cell({ icon, label, enabled, hindrance, onPress }: CellProps) {
  // The reason goes on a second line of the tooltip, while the accessible name stays the bare
  // label: "Kick" is found under that name whether it is enabled or not.
  return (
    <Tooltip text={hindrance ? `${label}\n${hindrance}` : label} placement="Above">
      <button
        type="button"
        aria-label={label}
        aria-disabled={!enabled}
        onClick={() => {
          // A button with aria-disabled still gets clicks, also from Enter and Space, so without
          // this check a disabled Kick would ask its question.
          if (enabled) onPress();
        }}
        className={classNames(styles.cell, ring.ring)}
      >
        <Glyph name={icon} />
      </button>
    </Tooltip>
  );
}
