import { useRef } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import type { RichTextEditorHandle } from "../../../common/controls/editor/rich-text-editor.tsx";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import { useAddRoomsRight } from "../../../common/controls/room-menus/room-rights.ts";
import type { Core } from "../../../common/core/core.ts";
import { listTitleOf, placeName } from "../../../common/core/places/places.ts";
import { roomListsOf } from "../../../common/core/places/room-lists.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import { hasHadInput } from "../../../common/core/reader-input.ts";
import type { LeftTexts } from "../../../common/core/timeline/left-texts.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import { EarlyBox } from "../../composer/early-box.tsx";
import { CaughtFocus } from "../room/caught-focus.tsx";
import { useTypingAnywhere } from "../room/use-typing-anywhere.ts";
import styles from "./empty-place.module.css";

/** Whether the place has channels that the reader can join. */
function hasJoinable(core: Core, place: Place): boolean {
  const tree = place.kind === "Space" ? core.spaceTree(place.spaceId).snapshot() : undefined;
  return [tree, ...(tree?.categories ?? [])].some((listing) => listing && listing.joinable.length > 0);
}

interface EmptyPlaceProps {
  readonly core: Core;
  readonly opener: RoomOpener;
  readonly leftTexts: LeftTexts;
  readonly place: Place;
  readonly onCreateChannel: RoomRequests["createChannel"];
  readonly toList: () => void;
}

/** A place without an open room: its list is still to come, or has none, and the reader is offered to make one. */
export function EmptyPlace({ core, opener, leftTexts, place, onCreateChannel, toList }: EmptyPlaceProps) {
  const rail = useStore(core.rail);
  const list = useStore<unknown>(place.kind === "Space" ? core.spaceTree(place.spaceId) : core.roomsByName);
  // Its first channel would be open.
  const hasNone = roomListsOf(core).roomsOf(place) !== undefined;
  const isLeft = useStore(opener.coming) !== undefined;
  const box = useRef<RichTextEditorHandle>(null);
  const words = leftTexts.early(placeName(place));
  // What was written for the place waits here for the channel that they choose.
  const takesWords = useStore(words) !== "" || !hasNone;
  const toBox = (): void => box.current?.focus();
  useTypingAnywhere(() => takesWords, toBox);
  return (
    <>
      {/* Whoever came here by the rail stays there, and hears what they came to. The region is there before its words. */}
      <div role="status" className={hasNone ? styles.place : undefined}>
        {hasNone && (
          <>
            <h2 className={styles.name}>{listTitleOf(place, rail)}</h2>
            <p className={styles.line}>
              {hasJoinable(core, place)
                ? "Choose a channel from the list to join it."
                : "There are no channels here you can open yet."}
            </p>
            {place.kind === "Space" && <ChannelOffer core={core} spaceId={place.spaceId} onCreate={onCreateChannel} />}
            <CaughtFocus target={list} onLost={takesWords ? toBox : toList} />
          </>
        )}
      </div>
      {takesWords && !isLeft && <EarlyBox ref={box} core={core} words={words} />}
    </>
  );
}

interface ChannelOfferProps {
  readonly core: Core;
  readonly spaceId: SpaceId;
  readonly onCreate: RoomRequests["createChannel"];
}

/** Shows only to those who may add channels to the space. Whoever has just made it goes on here. */
function ChannelOffer({ core, spaceId, onCreate }: ChannelOfferProps) {
  const tree = useStore(core.spaceTree(spaceId));
  const button = useRef<HTMLButtonElement>(null);
  if (!useAddRoomsRight(core, spaceId, tree)) return null;
  return (
    <>
      <Button ref={button} kind="Primary" type="button" onClick={() => onCreate(spaceId)} className={styles.offer}>
        Create Channel
      </Button>
      <CaughtFocus
        onLost={() => {
          if (hasHadInput()) button.current?.focus();
        }}
      />
    </>
  );
}
