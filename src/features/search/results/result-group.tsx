/*
 * Shows the hits of one room under its name, with a button for more while the room's count is
 * above the hits at hand. ResultGroup turns each hit into a jump target, and HitTile draws the
 * message with its matching parts marked. The hits belong to the caller: loading more only asks
 * for them, and they come back through the props.
 */
import { Fragment, useId, useState } from "react";
import { LoadMoreButton } from "../../../common/controls/buttons/row-button.tsx";
import { LineText } from "../../../common/controls/messages/line-text.tsx";
import { MessageTile } from "../../../common/controls/messages/message-tile.tsx";
import { SenderAvatar } from "../../../common/controls/people/sender-avatar.tsx";
import { isConversation } from "../../../common/controls/room-drawing.ts";
import { headerTime } from "../../../common/controls/time-texts.ts";
import type { OnPage } from "../../../common/core/page-records.ts";
import type { Jump } from "../../../common/core/places/room-opener.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { RoomHits, SearchHit } from "../../../shared/core-port/reading.ts";
import { timelineKeyOf } from "../../../shared/timeline-key.ts";
import styles from "./result-group.module.css";

interface ResultGroupProps {
  /**
   * The count may be higher than the number of hits: 12 counted with 5 at hand shows the button
   * for more, 5 with 5 does not.
   */
  readonly found: OnPage<RoomHits>;
  readonly now: number;
  /**
   * Gets the event together with the key of its timeline, made from the room and the thread's
   * root, so that a hit inside a thread can open there.
   */
  readonly onJump: (message: Jump) => void;
  readonly onMore: (roomId: RoomId) => Promise<void>;
}

/** What was found in one room. */
export function ResultGroup({ found: { room, count, hits }, now, onJump, onMore }: ResultGroupProps) {
  // Labels the section by the room's name alone; the "#" or "@" before it stays out of the label.
  const id = useId();
  const [isLoading, setIsLoading] = useState(false);
  // Keeps the button disabled until onMore settles, so that one press asks once. The loadMore of
  // useSearchRun catches its own errors, so the button is released after a failed load as well.
  const loadMore = async (): Promise<void> => {
    setIsLoading(true);
    await onMore(room.roomId);
    setIsLoading(false);
  };
  return (
    <section aria-labelledby={id} className={styles.group}>
      <h3 className={styles.heading}>
        <span aria-hidden="true">{isConversation(room) ? "@" : "#"}</span>
        <span id={id} className={styles.name}>
          {room.displayName}
        </span>
      </h3>
      <ul className={styles.hits}>
        {hits.map((hit) => (
          <HitTile
            key={hit.eventId}
            {...{ hit, now }}
            onJump={() => onJump({ ...timelineKeyOf(room.roomId, hit.message.threadRootId), eventId: hit.eventId })}
          />
        ))}
      </ul>
      {count > hits.length && <LoadMoreButton onClick={() => void loadMore()} disabled={isLoading} />}
    </section>
  );
}

interface HitTileProps {
  readonly hit: SearchHit;
  readonly now: number;
  readonly onJump: () => void;
}

function HitTile({ hit: { message, runs }, now, onJump }: HitTileProps) {
  // When every run is empty, LineText gets false in place of children rather than a row of empty
  // fragments.
  const hasText = runs.some(({ text }) => text !== "");
  return (
    <MessageTile
      kind="Result"
      avatar={(place) => <SenderAvatar item={message} className={place} />}
      name={message.senderName}
      time={headerTime(message.timestampMs, now)}
      onJump={onJump}
    >
      <LineText line={message} flow="Wrapping">
        {hasText &&
          runs.map(({ text, isMatch }, index) => (
            <Fragment key={index}>{isMatch ? <mark className={styles.match}>{text}</mark> : text}</Fragment>
          ))}
      </LineText>
    </MessageTile>
  );
}
