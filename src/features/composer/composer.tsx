import { type Ref, useImperativeHandle, useRef, useSyncExternalStore } from "react";
import { classNames } from "../../common/controls/class-names.ts";
import type { Caret } from "../../common/controls/editor/field-caret.ts";
import type { RichTextEditorHandle } from "../../common/controls/editor/rich-text-editor.tsx";
import { useEditStart } from "../../common/controls/messages/use-edit-start.ts";
import type { RoomDrawing } from "../../common/controls/room-drawing.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import { useWindowActive } from "../../common/controls/use-window-active.ts";
import type { Core } from "../../common/core/core.ts";
import type { RoomSummary } from "../../common/core/page-records.ts";
import type { PageStores, StartedReply } from "../../common/core/page-stores.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import type { TimelineState } from "../../common/core/timeline/timeline-state.ts";
import type { TimelineStore } from "../../common/core/timeline/timeline-store.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { RoomId, SpaceId } from "../../shared/core-port/identifiers.ts";
import { isThread, sameTimeline, type TimelineKey } from "../../shared/timeline-key.ts";
import { allowFileDrop, stageTransferred } from "./box-files.ts";
import { boxKeys } from "./box-keys.ts";
import { useRequestedMention, useRequestedSeed } from "./box-requests.ts";
import { refuseFiles } from "./coming-box.tsx";
import styles from "./composer.module.css";
import { ComposerLine } from "./composer-line.tsx";
import { composerPlaceholder, placeholderFor } from "./composer-placeholder.ts";
import { pageReaders } from "./files/file-reading.ts";
import { StagedTray } from "./files/staged-tray.tsx";
import { useFileSending } from "./files/use-file-sending.ts";
import { ReplyBar } from "./reply-bar.tsx";
import { TypingLine, useTypingPeople } from "./typing-line.tsx";
import { useCommandLeaving } from "./use-command-leaving.ts";
import { useComposerText } from "./use-composer-text.ts";
import { useReply } from "./use-reply.ts";

export interface ComposerHandle {
  readonly focus: () => void;
  /** Puts the caret, which stands at the text's end, where it stood in another box that held the text. */
  readonly placeCaret: (caret: Caret) => void;
  /** Tells of the draft that the core will give, and whether the box can show it already: else the reader has gone on. */
  readonly expectDraft: (draft: string, isShown: boolean) => void;
  /** Takes a text that could not go where it was meant to: at once, or for the next visit where the reader writes here. */
  readonly takeBack: (markdown: string) => void;
  /** Types a text at the caret. */
  readonly write: (text: string) => void;
  /** Sends a text that the reader has entered elsewhere. */
  readonly send: (text: string) => void;
  /** Puts files into the box, to be sent with the next message. */
  readonly addFiles: (files: readonly File[]) => void;
}

interface ComposerProps {
  readonly core: Core;
  readonly timelineKey: TimelineKey;
  readonly room: RoomSummary | undefined;
  /** How the room is drawn; given for a room's box. */
  readonly drawing?: RoomDrawing;
  /** Given for a thread's box. */
  readonly threadTitle?: string;
  /** What names the box until its room is known. */
  readonly boxLabel?: string | undefined;
  readonly spaceId: SpaceId | undefined;
  /** The timeline under which the box writes. */
  readonly timeline: TimelineStore;
  readonly composing: PageStores;
  /** Puts the keyboard focus on the newest message. */
  readonly toMessages: () => void;
  /** Scrolls the messages by a page: up, or down. */
  readonly turnPage: (by: -1 | 1) => void;
  /** Runs once the reader has left the room by a command. */
  readonly afterLeaving: (roomId: RoomId) => void;
  readonly opener: RoomOpener;
  readonly ref?: Ref<ComposerHandle>;
}

/** The message box under a timeline. Its owner makes a new one for every room and thread. */
export function Composer(props: ComposerProps) {
  const { core, timelineKey, room, drawing, threadTitle, spaceId, timeline, composing } = props;
  const { boxLabel, toMessages, turnPage, afterLeaving, opener, ref } = props;
  const { roomId } = timelineKey;
  const ownRoomId = isThread(timelineKey) ? undefined : roomId;
  const editor = useRef<RichTextEditorHandle>(null);
  const stateNow = () => shownKind(timeline.snapshot(), timelineKey);
  const state = useSyncExternalStore(timeline.subscribe, stateNow);
  const isDisabled = state === "Failed";

  const files = useFileSending(core, timelineKey, composing, pageReaders);
  const replying = useReply(core, timelineKey, composing.replies);
  const leave = useCommandLeaving(core, roomId, room, afterLeaving);
  // Whoever writes looks for their message at the end, also from among older ones.
  const presentLater = () => {
    const toPresent = timeline.presentLater();
    return (): void => {
      const kind = stateNow();
      if (kind === "Opening" && ownRoomId) composing.roomPositions.forget(ownRoomId);
      if (kind === "Opening" || kind === "Open") toPresent();
    };
  };
  const text = useComposerText({
    core,
    timelineKey,
    spaceId,
    isOpen: state === "Open",
    canSend: () => ["Opening", "Open"].includes(stateNow()),
    leftTexts: composing.leftTexts,
    staged: composing.stagedFiles,
    editor,
    files,
    replying,
    steps: { leave, opener },
    presentLater,
  });
  const typing = useTypingPeople(core, ownRoomId);
  const isWindowActive = useWindowActive();
  const { startLast } = useEditStart(composing.edits);
  useRequestedMention(composing.mentions, timelineKey, text.draftIn, editor);
  useRequestedSeed(composing.seeds, ownRoomId, { isReady: text.draftIn, put: text.seed, add: files.add });

  const toast = useToast();
  /** What the reader writes next is for another room. */
  const isLeft = useStore(opener.coming) !== undefined;
  const addFiles = (added: readonly File[]): void => {
    if (isLeft) {
      refuseFiles(toast);
      return;
    }
    files.add(added);
    // The next Enter sends them.
    editor.current?.focusInPlace();
  };
  useImperativeHandle(ref, () => ({
    focus: () => {
      if (!isLeft) editor.current?.focus();
      // They have just begun something here, a reply for instance. The box is free once that is drawn.
      else if (!opener.coming.snapshot()) queueMicrotask(() => editor.current?.focus());
    },
    placeCaret: (caret) => editor.current?.placeCaret(caret),
    expectDraft: text.expectDraft,
    takeBack: text.takeBack,
    write: (written) => editor.current?.insertText(written),
    send: text.submit,
    addFiles,
  }));
  const removeFile = (id: number): void => {
    files.remove(id);
    // The pressed button goes with its tile.
    editor.current?.focusInPlace();
  };
  const { reply, mention, toggleMention } = replying;
  const filesWait = files.tiles.length > 0;
  const answerKey = boxKeys({ timelineKey, replying, isEmpty: text.isEmpty, startLast, toMessages, turnPage });
  const label = (room ? undefined : boxLabel) ?? composerPlaceholder(room, drawing);
  return (
    <div
      role="group"
      aria-disabled={isDisabled || undefined}
      inert={isLeft}
      data-passing={reply !== undefined || filesWait || undefined}
      className={styles.composer}
    >
      <TypingLine people={typing} active={isWindowActive} />
      {reply && <ReplyBar reply={reply} mention={mention} onToggleMention={toggleMention} onCancel={replying.leave} />}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it takes what the text field inside it leaves. */}
      <div
        className={classNames(styles.box, reply && styles.joined, filesWait && styles.withFiles)}
        onKeyDown={answerKey}
        onPasteCapture={(event) => stageTransferred(event, event.clipboardData, files.add)}
        onDragEnterCapture={allowFileDrop}
        onDragOverCapture={allowFileDrop}
        onDropCapture={(event) => stageTransferred(event, event.dataTransfer, addFiles)}
      >
        <StagedTray tiles={files.tiles} onDelete={removeFile} />
        <ComposerLine
          core={core}
          timelineKey={timelineKey}
          editor={editor}
          placeholder={threadTitle === undefined || room?.isReadOnly ? label : placeholderFor(threadTitle)}
          description={companionsOf(reply, files.tiles.length)}
          disabled={isDisabled}
          text={text}
          filesWait={filesWait}
          onPickFiles={addFiles}
        />
      </div>
    </div>
  );
}

/** What the next message takes along, in words: none of it stands in the box itself. */
function companionsOf(reply: StartedReply | undefined, files: number): string | undefined {
  const words = [
    reply && `Replying to ${reply.senderName}`,
    files > 0 && (files === 1 ? "1 file to send" : `${files} files to send`),
  ];
  return words.filter(Boolean).join(", ") || undefined;
}

/** What the timeline's store shows of this very timeline. */
function shownKind(state: TimelineState, key: TimelineKey): TimelineState["kind"] {
  return state.kind !== "Closed" && sameTimeline(state, key) ? state.kind : "Closed";
}
