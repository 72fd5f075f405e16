/*
 * Shows whom the reader ignores and offers to undo it for each person. The list component follows
 * the core's store and picks between nothing, an empty notice and the rows. A row looks up its
 * person's card and hands the click to a shared action that asks first; no row removes itself, as
 * the rows follow the store.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { GrowingRows } from "../../../common/controls/growing-rows.tsx";
import { EmptyState } from "../../../common/controls/notices/empty-state.tsx";
import { NO_FACE } from "../../../common/controls/people/avatar-content.ts";
import { FacePicture } from "../../../common/controls/people/face-picture.tsx";
import { PersonWords } from "../../../common/controls/people/person-words.tsx";
import { usePersonCard } from "../../../common/controls/people/use-person-card.ts";
import { unignoreAfterAsking } from "../../../common/controls/person-menus/ignore-actions.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import { ACCOUNT_SECTION_WORDS } from "../navigation/section-words.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import styles from "./ignored-users.module.css";

const AVATAR_SIZE = 40;
const { ignoredUsers } = ACCOUNT_SECTION_WORDS.subsections;

interface IgnoredUsersProps {
  readonly core: Core;
}

/** Lists whom the reader ignores, each with the way back. */
export function IgnoredUsers({ core }: IgnoredUsersProps) {
  // Undefined means that the list isn't known, and then only the heading is drawn. The comparison
  // with zero is false for undefined, so the reader isn't told that nobody is ignored before that
  // is certain.
  const ignored = useStore(core.ignored);
  return (
    <>
      <SubsectionHeading subsection={ignoredUsers} />
      {ignored?.length === 0 && (
        <EmptyState icon="Prohibit" text="You are not ignoring anyone." className={styles.nobody} />
      )}
      {ignored && ignored.length > 0 && (
        <ul aria-label={ignoredUsers.title} className={styles.list}>
          <GrowingRows rows={ignored}>
            {(userId) => <IgnoredRow key={userId} core={core} userId={userId} />}
          </GrowingRows>
        </ul>
      )}
    </>
  );
}

/**
 * A component of its own because it calls hooks per person: called in the list's callback, their
 * number would change with the length of the list.
 */
function IgnoredRow({ core, userId }: IgnoredUsersProps & { readonly userId: UserId }) {
  const card = usePersonCard(core, userId);
  const dialogs = useDialogLayer();
  const toast = useToast();
  // The user id stands in when there is no card, so the row can be drawn and used at once. The
  // same name describes the button, whose text is alike in all rows, and goes to the question
  // asked.
  const displayName = card?.displayName ?? userId;
  return (
    <li className={styles.row}>
      <FacePicture face={card ?? NO_FACE} size={AVATAR_SIZE} />
      <PersonWords person={{ userId, displayName }} />
      <Button
        type="button"
        kind="Secondary"
        aria-description={displayName}
        onClick={() => void unignoreAfterAsking(core, dialogs, toast, { userId, displayName })}
      >
        Unignore
      </Button>
    </li>
  );
}
