/*
 * Draws the reader's card from the editor's draft laid over the saved profile, so that it changes
 * with each edit. The status is no part of the draft: it comes live from the core, and its bubble
 * leads to the action that sets it. The menu is given the same drafted person as the card.
 */
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { ownStatusDot } from "../../../common/controls/people/own-status.ts";
import { ProfileCardTop } from "../../../common/controls/people/profile-card-top.tsx";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import { ownBubbleOf, StatusBubble } from "../../../common/controls/people/status-bubble.tsx";
import { draftSourceOf, useDraftPicture } from "../../../common/controls/pictures/use-draft-picture.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { CardMenuButton } from "../card/card-menu-button.tsx";
import { NameInPlace } from "./name-in-place.tsx";
import styles from "./own-profile-dialog.module.css";
import type { ProfileEditor } from "./use-profile-editor.ts";

interface OwnCardProps {
  readonly host: ProfileHost;
  readonly editor: ProfileEditor;
}

/** An emptied name shows the saved one until another is typed. */
const shownName = ({ draft, face }: ProfileEditor, fallback: string): string =>
  draft.name?.trim() || face?.name || fallback;

/**
 * The menu must not close the dialog, which may hold changes to lose and sees to its own closing.
 */
const stayOpen = (): void => {};

/** The reader's card as it will be once their changes are saved. */
export function OwnCard({ host, editor }: OwnCardProps) {
  const { core, readerId, actions } = host;
  const { draft, face } = editor;
  const status = useStore(core.ownStatus);
  const avatar = useDraftPicture(face, draft.picture, AVATAR_SIZES.FullProfile);
  // With "Mara" saved, a draft of two blanks trims to nothing and gives "Mara", while " Mara L "
  // gives "Mara L". With neither a draft nor a saved name, the reader's ID stands in.
  const name = shownName(editor, readerId);
  // ID and name follow the spread, so they win over fields of the same name in it.
  const person = { ...draftSourceOf(face, draft.picture), userId: readerId, displayName: name };
  return (
    <ProfileCardTop
      size="Full"
      person={person}
      verification="NotVerified"
      avatar={avatar}
      dot={ownStatusDot(status)}
      bubble={<StatusBubble content={ownBubbleOf(status, actions.setStatus)} />}
      name={<NameInPlace editor={editor} name={name} />}
    >
      <div className={styles.actions}>
        <CardMenuButton host={host} person={person} stands="Actions" onLeave={stayOpen} />
      </div>
    </ProfileCardTop>
  );
}
