import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { listTitleOf } from "../../../common/core/places/places.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import { CaughtFocus } from "../room/caught-focus.tsx";
import styles from "./empty-place.module.css";
import { listOf, useFirstChannel } from "./use-first-channel.ts";

interface EmptyPlaceProps {
  readonly core: Core;
  readonly chosenPlace: ChosenPlaceStore;
  readonly place: Place;
  /** The room that the reader has left there. */
  readonly left: RoomId | undefined;
  readonly toList: () => void;
}

/** A place without an open room: it opens its first channel, or says that it has none. */
export function EmptyPlace({ core, chosenPlace, place, left, toList }: EmptyPlaceProps) {
  const hasNone = useFirstChannel(core, chosenPlace, place, left);
  const rail = useStore(core.rail);
  const list = useStore(listOf(core, place));
  if (!hasNone) return null;
  return (
    <div className={styles.place}>
      <h2 className={styles.name}>{listTitleOf(place, rail)}</h2>
      <p className={styles.line}>There are no channels here you can open yet.</p>
      <CaughtFocus target={list} onLost={toList} />
    </div>
  );
}
