/*
 * Draws the list item at the head of a room's history: a picture, a title and a sentence.
 * `isConversation` chooses the picture and `isDm` the words, so a change to one of these tests
 * leaves the other half as it is.
 */
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { RoomPicture } from "../../../common/controls/people/room-picture.tsx";
import { isConversation } from "../../../common/controls/room-drawing.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import styles from "./welcome-block.module.css";

interface WelcomeBlockProps {
  readonly room: RoomSummary;
}

/** Begins a room's history. */
export function WelcomeBlock({ room }: WelcomeBlockProps) {
  // A private channel called "ops" reads "This is the start of the #ops private channel."; a
  // public one leaves out "private". The space stands inside the `strong`, so none is left over
  // without it.
  const { displayName, isDm, isPrivate } = room;
  return (
    <li className={styles.welcome}>
      {isConversation(room) ? (
        <RoomPicture room={room} size={AVATAR_SIZES.Profile} />
      ) : (
        <ChannelIcon locked={isPrivate} />
      )}
      <h2 className={styles.title}>{isDm ? displayName : `Welcome to #${displayName}!`}</h2>
      <p className={styles.lead}>
        {isDm ? (
          `This is the beginning of your direct message history with ${displayName}.`
        ) : (
          <>
            This is the start of the #{displayName}
            {isPrivate && <strong> private</strong>} channel.
          </>
        )}
      </p>
    </li>
  );
}

/**
 * Hidden from screen readers, as the title beside it already says the name with its "#".
 */
function ChannelIcon({ locked }: { readonly locked: boolean }) {
  return (
    <div aria-hidden="true" className={styles.channel}>
      #{locked && <Glyph name="Lock" className={styles.lock} />}
    </div>
  );
}
