import { use, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import { useDialogSlots } from "../../../common/controls/dialogs/dialog-slots.ts";
import { plainFieldMarkdown } from "../../../common/controls/editor/field-text.ts";
import { wasGivenBack } from "../../../common/controls/focus/focus-memory.ts";
import { KeptView, KeptViewsContext } from "../../../common/controls/kept-view/kept-view.tsx";
import type { Written } from "../../../common/controls/kept-view/kept-views.ts";
import { useEscapeCloses } from "../../../common/controls/use-escape-closes.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { sameTimeline, timelineKeyOf } from "../../../shared/timeline-key.ts";
import { COLUMN_AT_START, fillsContent, isList, takenIn, toggleShownOn } from "../column/column-state.ts";
import { areMessagesAsAtStart } from "../kept-parts.ts";
import { CaughtFocus, OTHER_OR_POINTED } from "./caught-focus.tsx";
import { ComingWords } from "./coming-words.tsx";
import { SteadyComposer, SteadyTimeline, useFocusHandOver } from "./conversation.ts";
import { FileDrop } from "./file-drop.tsx";
import { RoomHeader } from "./room-header.tsx";
import { RoomSide } from "./room-side.tsx";
import styles from "./shown-room.module.css";
import type { ShownRoomProps } from "./shown-room-props.ts";
import { useNarrow } from "./use-narrow.ts";
import { useSenderActions } from "./use-sender-actions.ts";
import { isInThread, useTypingAnywhere } from "./use-typing-anywhere.ts";

/**
 * What a conversation and a panel beside it need, in pixels. In less a panel that the reader opens takes the
 * conversation's place, and the room's standing panel lies over it.
 */
const WIDTH_FOR_BOTH = 700;

/** The open room: its header, messages and message box, and the column beside them. */
export function ShownRoom(props: ShownRoomProps) {
  const { core, room, roomId, spaceId, drawing, notices, columns, people, opener } = props;
  const { reading, composing, clock, system, playback, afterLeaving } = props;
  const { timeline, composer, toComposer, toMessages, turnPage } = useFocusHandOver();
  const timelineKey = useMemo(() => timelineKeyOf(roomId), [roomId]);
  const senders = useSenderActions(people, timelineKey);
  const splitView = useStore(core.settingFlag("ThreadSplitView"));
  const [isNarrow, measured] = useNarrow(WIDTH_FOR_BOTH);
  const width = isNarrow ? "Narrow" : "Wide";
  const taken = takenIn(columns.column, roomId);
  const panelShown = toggleShownOn(room, columns.column, roomId, width);
  const liesOver = isNarrow && panelShown;
  const panelFills = fillsContent(taken, splitView, width);
  const { openThread, putPanelAside } = columns.operations;
  // The message to which the reader is led would come to lie under the panel.
  const jump = useStore(reading.jumps);
  const isLedTo = jump !== undefined && sameTimeline(jump, timelineKey);
  useLayoutEffect(() => {
    if (isLedTo && panelFills) putPanelAside();
  }, [isLedTo, panelFills, putPanelAside]);
  /** Whoever writes, or presses the messages, is done with the panel that lies over these. */
  const turnedBack = liesOver ? putPanelAside : undefined;
  const chosen = useEffectEvent(() => {
    if (props.choice.isAgain && panelFills) putPanelAside();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies(props.choice): a room can be chosen again while it is open.
  useLayoutEffect(() => chosen(), [props.choice]);
  useEffect(() => {
    reading.roomCovered.set(panelFills);
    return () => reading.roomCovered.set(false);
  }, [reading, panelFills]);
  const isOurs = (element: Element): boolean => !panelFills && !isInThread(element);
  useTypingAnywhere(isOurs, toComposer);
  const side = useRef<HTMLDivElement>(null);
  /** Whoever closes a thread over a list that fills the room goes on in that list. */
  const goOn = useLatest(() => {
    if (panelFills) side.current?.querySelector<HTMLElement>(":scope > :not([hidden]) button")?.focus();
    // A thread that has opened with the room has the keyboard by now.
    else if (!document.activeElement || !isInThread(document.activeElement)) toComposer();
  });
  // At a start the column has no panel that the reader took, and the standing one is back.
  const isAsAtStart = !taken && panelShown === toggleShownOn(room, COLUMN_AT_START, roomId, width);
  const kept = isAsAtStart ? `${roomId} ${panelShown}` : undefined;
  const views = use(KeptViewsContext);
  // The room's width is known only after the first drawing.
  const leftBox = useMemo(() => (kept === undefined ? undefined : views?.messageBox("Header", kept)), [views, kept]);
  const takeWritten = useEffectEvent((writtenIn: RoomId, { entered, text, draft, caret }: Written) => {
    const box = composer.current;
    const hasWritten = entered.length > 0 || text !== draft;
    if (writtenIn !== roomId || !box) {
      // Another room has opened within a word: what was written waits where it was meant to go.
      if (hasWritten)
        composing.leftTexts.keep(timelineKeyOf(writtenIn), {
          text: [...entered, plainFieldMarkdown(text)].join("\n"),
          draft,
        });
      return;
    }
    if (caret) box.focus();
    if (draft) box.expectDraft(draft, !hasWritten);
    for (const sent of entered) box.send(sent);
    // While the reader waits for another room, nothing can be typed here.
    if (hasWritten && text && opener.coming.snapshot()) box.takeBack(plainFieldMarkdown(text));
    else if (hasWritten && text) box.write(text);
    if (caret) box.placeCaret(caret);
  });
  useLayoutEffect(() => leftBox?.takeWritten((written) => takeWritten(roomId, written)), [leftBox, roomId]);
  return (
    <div
      ref={measured}
      className={classNames(styles.room, (isList(taken) || liesOver) && styles.listsFirst)}
      data-panel={panelFills ? "FillsContent" : undefined}
      data-known={room !== undefined}
    >
      <div className={styles.header}>
        <KeptView name="Header" subject={kept} until="h1" />
        <RoomHeader {...props} width={width} />
      </div>
      <div className={styles.notices}>{notices}</div>
      {liesOver && <EscapeCloses onClose={putPanelAside} />}
      <FileDrop composer={composer} className={styles.timeline} onPress={turnedBack}>
        <KeptView name="Messages" subject={kept} until="[data-known=true] li" isAsAtStart={areMessagesAsAtStart} />
        <SteadyTimeline
          ref={timeline}
          {...{
            core,
            timelineKey,
            room,
            spaceId,
            reading,
            clock,
            playback,
            system,
            senders,
            opener,
            toComposer,
          }}
          openThread={openThread}
          followLink={props.requests.followLink}
          covered={panelFills}
        />
      </FileDrop>
      <div className={styles.composer} onInput={turnedBack} onPaste={turnedBack}>
        <SteadyComposer
          key={roomId}
          ref={composer}
          {...{ core, timelineKey, room, drawing, spaceId, composing, toMessages, turnPage }}
          {...{ afterLeaving, opener }}
          boxLabel={leftBox?.label}
          timeline={reading.timeline}
        />
      </div>
      <div className={styles.coming}>
        <ComingWords core={core} opener={opener} />
      </div>
      <div ref={side} className={classNames(styles.side, liesOver && styles.over)}>
        <KeptView name="Side" subject={kept} until="li, [data-late=false]" className={styles.keptSide} />
        <RoomSide {...props} width={width} fills={panelFills} />
      </div>
      {/* Behind the column, whose thread may just have caught the keyboard. */}
      <TurnsFromThread choice={props.choice} toComposer={toComposer} />
      <CaughtFocus
        key={roomId}
        catches={(element) => isOurs(element) || isList(taken)}
        onLost={goOn}
        takesFrom={OTHER_OR_POINTED}
      />
    </div>
  );
}

/** Has whoever chooses the open room write in its own box, once a dialogue that led here has given the keyboard back. */
function TurnsFromThread({ choice, toComposer }: Pick<ShownRoomProps, "choice"> & { readonly toComposer: () => void }) {
  const isCovered = useDialogSlots().stack.length > 0;
  const turned = useRef(choice);
  useEffect(() => {
    if (isCovered || turned.current === choice) return;
    turned.current = choice;
    const focused = document.activeElement ?? document.body;
    // The letters would be shortcuts of a message that has it back.
    if (choice.isAgain && (isInThread(focused) || wasGivenBack(focused))) toComposer();
  }, [isCovered, choice, toComposer]);
  return null;
}

function EscapeCloses({ onClose }: { readonly onClose: () => void }) {
  useEscapeCloses(onClose);
  return null;
}
