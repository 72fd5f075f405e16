/*
 * Draws one change to the room as a list item: icon, name, sentence, time, and a way to the
 * neighbouring room where there is one. The wording and look come from `systemSentence`; this code
 * finds in that sentence the words to turn into a button. An "Upgraded" change leads back to the
 * earlier room, a "MovedOn" change on to the new one, which may take a while to join.
 */
import { useState } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { PersonName } from "../../../common/controls/people/person-name.tsx";
import { ELLIPSIS } from "../../../common/controls/progress-lines.ts";
import type { NameColouring } from "../../../common/controls/room-drawing.ts";
import { textNodes } from "../../../common/controls/text-nodes.ts";
import { headerTime } from "../../../common/controls/time-texts.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem, SystemChange } from "../../../shared/core-port/messages.ts";
import styles from "./system-line.module.css";
import { systemSentence } from "./system-sentence.ts";

/**
 * "Muted" adds no class of its own to the icon.
 */
const TONE_CLASSES = { Success: styles.success, Danger: styles.danger, Muted: undefined };

/** The words that lead to the room where a conversation goes on. */
const NEW_ROOM = "a new room";

interface SystemLineProps {
  readonly item: MessageItem;
  readonly change: SystemChange;
  readonly colouring: NameColouring;
  readonly today: number;
  readonly openRoom: (roomId: RoomId) => void;
  /** Joins and opens the room in which this one goes on. Never fails. */
  readonly openNewRoom: () => Promise<void>;
}

/** Tells of a change to the room. */
export function SystemLine({ item, change, colouring, today, openRoom, openNewRoom }: SystemLineProps) {
  const { name, sentence, icon, tone } = systemSentence(change, item.senderName);
  // Stays undefined for other kinds of change, and for an upgrade that names no earlier room; the
  // button for earlier messages is then left out.
  const earlierRoomId = change.kind === "Upgraded" ? change.earlierRoomId : undefined;
  // " moved the conversation to a new room." splits into " moved the conversation to " and ".",
  // and the button goes between them. Other kinds are not split, so a topic that happens to
  // contain the same words gets no button: `end` stays undefined.
  const [begin = "", end] = change.kind === "MovedOn" ? sentence.split(NEW_ROOM) : [sentence];
  // Without a timestamp the text is empty, and no time element is drawn.
  const time = item.timestampMs === undefined ? "" : headerTime(item.timestampMs, today);
  const isArrow = icon === "ArrowLeft" || icon === "ArrowRight";
  return (
    <li aria-label={`${name}${sentence} ${time}`} className={styles.line}>
      <span className={classNames(styles.icon, isArrow && styles.arrow, TONE_CLASSES[tone])}>
        <Glyph name={icon} />
      </span>
      <p className={styles.words}>
        <PersonName
          name={name}
          paletteIndex={item.senderAvatarIndex ?? 0}
          colouring={colouring}
          className={styles.name}
        />
        {textNodes(begin)}
        {end !== undefined && (
          <>
            <NewRoomButton onPress={openNewRoom} />
            {end}
          </>
        )}
        {time && (
          <>
            {" "}
            <time className={styles.time}>{time}</time>
          </>
        )}
        {earlierRoomId !== undefined && (
          <button
            type="button"
            className={classNames(styles.link, styles.earlier, ring.ring)}
            onClick={() => openRoom(earlierRoomId)}
          >
            Show earlier messages
          </button>
        )}
      </p>
    </li>
  );
}

/**
 * Keeps its own joining state, so only this button is drawn again when it changes. The status
 * element is there from the start and just its content changes, which lets assistive technology
 * announce it.
 */
function NewRoomButton({ onPress }: { readonly onPress: () => Promise<void> }) {
  const [isJoining, setIsJoining] = useState(false);
  const press = async (): Promise<void> => {
    // A press while joining is dropped, so the room isn't joined twice.
    if (isJoining) return;
    setIsJoining(true);
    // Relies on the promise never being rejected: otherwise the next line would not run, and the
    // button would ignore further presses.
    await onPress();
    setIsJoining(false);
  };
  return (
    <>
      <button type="button" className={classNames(styles.link, ring.ring)} onClick={() => void press()}>
        {NEW_ROOM}
      </button>
      <span role="status">{isJoining && ` (joining${ELLIPSIS})`}</span>
    </>
  );
}
