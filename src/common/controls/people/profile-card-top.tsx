import type { ReactNode } from "react";
import type { PersonFace, Verification } from "../../../shared/core-port/people.ts";
import { Tooltip } from "../cards/tooltip.tsx";
import { classNames } from "../class-names.ts";
import ring from "../focus/focus-ring.module.css";
import { Avatar } from "./avatar.tsx";
import { useAvatarContent, useAvatars } from "./avatar-content.ts";
import type { AvatarContent } from "./avatar-face.tsx";
import { AVATAR_SIZES } from "./face-geometry.ts";
import { DOT_WORDS } from "./own-status.ts";
import styles from "./profile-card-top.module.css";
import type { StatusPresence } from "./status-dot.tsx";
import { VerificationMarks } from "./verification-marks.tsx";

interface ProfileCardTopProps {
  /** "Full" on the full profile, where there is room for a large face. */
  readonly size: "Full" | "Normal";
  readonly person: PersonFace;
  readonly verification: Verification;
  readonly dot?: StatusPresence | undefined;
  /** The person's status bubble. */
  readonly bubble?: ReactNode;
  /** Stand at the band's end. */
  readonly bandButtons?: ReactNode;
  /** Drawn in place of the person's own face, such as a picture that is not saved yet. */
  readonly avatar?: AvatarContent | undefined;
  /** Stands in place of the name and its marks. */
  readonly name?: ReactNode;
  /** Makes the face a button. */
  readonly avatarAction?: { readonly label: string; readonly run: () => void } | undefined;
  /** Follows under the user id. */
  readonly children?: ReactNode;
}

/** How every card of a person begins: a band in their colour, their face, what they say, and who they are. */
export function ProfileCardTop(props: ProfileCardTopProps) {
  const { size, person, verification, dot, bubble, bandButtons, avatarAction } = props;
  const isFull = size === "Full";
  const pixels = isFull ? AVATAR_SIZES.FullProfile : AVATAR_SIZES.Profile;
  const avatars = useAvatars();
  const picture = useAvatarContent(person, pixels);
  const own = { ...picture, previewUrl: person.avatarUrl && avatars.atHand(person.avatarUrl) };
  const face = (
    <Avatar
      content={props.avatar ?? own}
      size={pixels}
      shape="Circle"
      statusDot={dot && { presence: dot, size: isFull ? "Large" : "Medium" }}
    />
  );
  return (
    <div className={classNames(styles.card, isFull && styles.full)}>
      <div className={styles.band} style={{ background: `var(--brush-avatar${person.avatarIndex})` }} />
      {avatarAction ? (
        <Tooltip text={avatarAction.label} placement="Above">
          <button
            type="button"
            aria-label={avatarAction.label}
            onClick={() => avatarAction.run()}
            className={classNames(styles.ring, styles.pressed, ring.ring)}
          >
            {face}
          </button>
        </Tooltip>
      ) : (
        <div {...(dot && { role: "img", "aria-label": DOT_WORDS[dot] })} className={styles.ring}>
          {face}
        </div>
      )}
      {bubble && <div className={styles.bubble}>{bubble}</div>}
      {bandButtons && <div className={styles.bandButtons}>{bandButtons}</div>}
      <div className={styles.body}>
        {props.name ?? (
          <div className={styles.name}>
            <h2 className={styles.heading}>{person.displayName}</h2>
            <VerificationMarks verification={verification} size="Medium" />
          </div>
        )}
        <div className={styles.userId}>{person.userId}</div>
        {props.children}
      </div>
    </div>
  );
}
