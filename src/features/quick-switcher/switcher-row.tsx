/*
 * Draws the inside of one quick switcher row; the row element, its selection and its clicks belong
 * to the caller. `SwitcherRow` goes by the entry's `kind` to one of three components, and each
 * returns a fragment, so picture, name and labels become direct children of the caller's element.
 */
import { ChannelHash } from "../../common/controls/marks/marks.tsx";
import { AVATAR_SIZES } from "../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../common/controls/people/face-picture.tsx";
import { RoomPicture } from "../../common/controls/people/room-picture.tsx";
import { isConversation } from "../../common/controls/room-drawing.ts";
import styles from "./switcher-row.module.css";
import type { SwitcherEntry } from "./switcher-search.ts";

const SIZE = AVATAR_SIZES.QuickSwitcher;

/**
 * `Kind` defaults to the whole union, which `SwitcherRow` takes. Naming one kind narrows `entry`
 * to that variant, so `RoomContent` reads `room` and `place` without a check.
 */
interface SwitcherRowProps<Kind extends SwitcherEntry["kind"] = SwitcherEntry["kind"]> {
  readonly entry: SwitcherEntry & { readonly kind: Kind };
}

/** What a row of the quick switcher shows of its room, person or space. */
export function SwitcherRow({ entry }: SwitcherRowProps) {
  if (entry.kind === "Room") return <RoomContent entry={entry} />;
  if (entry.kind === "Person") return <PersonContent entry={entry} />;
  // Only a space is left by now. A further kind of entry would not compile here until it has a
  // branch above.
  return <SpaceContent entry={entry} />;
}

/**
 * A room without a `place` shows its name alone, and one whose place has no category shows the
 * name and the space.
 */
function RoomContent({ entry: { room, place } }: SwitcherRowProps<"Room">) {
  return (
    <>
      <span className={styles.picture}>
        {isConversation(room) ? <RoomPicture room={room} size={SIZE} /> : <ChannelHash locked={room.isPrivate} />}
      </span>
      <span className={styles.name}>{room.displayName}</span>
      {place?.categoryName && <span className={styles.label}>{place.categoryName}</span>}
      {place && <span className={styles.space}>{place.spaceName}</span>}
    </>
  );
}

function PersonContent({ entry: { person } }: SwitcherRowProps<"Person">) {
  return (
    <>
      <FacePicture face={person} size={SIZE} className={styles.picture} />
      <span className={styles.name}>{person.displayName}</span>
      <span className={styles.userId}>{person.userId}</span>
    </>
  );
}

function SpaceContent({ entry: { space } }: SwitcherRowProps<"Space">) {
  return (
    <>
      <FacePicture face={space} size={SIZE} shape="RoundedSquare" className={styles.picture} />
      <span className={styles.name}>{space.displayName}</span>
      <span className={styles.label}>SPACE</span>
    </>
  );
}
