import { type RefObject, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { type CompletionSource, completionSource } from "../../common/controls/editor/completion-source.ts";
import { isBlankMarkdown } from "../../common/controls/editor/field-text.ts";
import type { RichTextEditorHandle } from "../../common/controls/editor/rich-text-editor.tsx";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import { useIsShown } from "../../common/controls/use-is-shown.ts";
import { betweenWords } from "../../common/core/composing.ts";
import type { Core } from "../../common/core/core.ts";
import { stillIdle } from "../../common/core/reader-input.ts";
import type { LeftTexts } from "../../common/core/timeline/left-texts.ts";
import type { StagedFilesStore } from "../../common/core/timeline/staged-files-store.ts";
import { ValueStore } from "../../common/core/value-store.ts";
import type { SendOutcome } from "../../shared/core-port/composing.ts";
import type { RoomId, SpaceId } from "../../shared/core-port/identifiers.ts";
import { Logger } from "../../shared/log.ts";
import { commandOf } from "../../shared/slash-commands.ts";
import { type TimelineKey, timelineKeyOf } from "../../shared/timeline-key.ts";
import type { FileSending } from "./files/use-file-sending.ts";
import { keepDraft, keepText, putSeed, useKeptDraft, useLeftText } from "./kept-text.ts";
import { answerOutcome, type CommandSteps } from "./send-outcomes.ts";
import { emptiedIfHolding, TypedText, takeSent } from "./typed-text.ts";
import { useCommandModeration } from "./use-command-moderation.ts";
import type { Replying } from "./use-reply.ts";

const logger = new Logger("features/composer/use-composer-text");

interface ComposerTextInputs {
  readonly core: Core;
  readonly timelineKey: TimelineKey;
  /** The space in which the room is shown. */
  readonly spaceId: SpaceId | undefined;
  /** Whether the box's timeline is open: before, nothing is kept. */
  readonly isOpen: boolean;
  /** Whether what is sent now goes to the core. While the timeline opens it waits for that there. */
  readonly canSend: () => boolean;
  readonly leftTexts: LeftTexts;
  readonly staged: StagedFilesStore;
  readonly editor: RefObject<RichTextEditorHandle | null>;
  readonly files: FileSending;
  readonly replying: Replying;
  readonly steps: CommandSteps;
  /** Taken when something is sent, the function leads to it once it is out; where the timeline still opens, already before. */
  readonly presentLater: () => () => void;
}

/** The text side of a box: what the editor tells goes in, drafts, notices and messages go out. */
export interface ComposerText {
  readonly changed: (markdown: string) => void;
  readonly submit: (markdown: string) => void;
  /** Takes a text that could not go where it was meant to. */
  readonly takeBack: (markdown: string) => void;
  readonly complete: CompletionSource;
  /** Whether the box holds no character at all. */
  readonly isEmpty: () => boolean;
  /** Whether the first draft has come, or failed to. */
  readonly draftIn: boolean;
  readonly seed: (markdown: string) => void;
  readonly expectDraft: (draft: string, isShown: boolean) => void;
}

/** The conversation that a command writes to; none if it comes to nothing. */
async function conversationOf(sending: Promise<SendOutcome>): Promise<RoomId | undefined> {
  const outcome = await sending.catch(() => undefined);
  return outcome?.kind === "Messaged" ? outcome.roomId : undefined;
}

export function useComposerText(inputs: ComposerTextInputs): ComposerText {
  const { core, timelineKey: key, spaceId, isOpen, canSend, leftTexts, staged, editor } = inputs;
  const { files, replying, steps, presentLater } = inputs;
  const { roomId, threadRootId } = key;
  const toast = useToast();
  const isShown = useIsShown();
  const moderate = useCommandModeration(core, roomId);
  const [typed] = useState(() => new TypedText(editor));
  const draftIn = useKeptDraft(core, key, isOpen, typed);
  useLeftText(leftTexts, key, typed);
  const complete = useMemo(
    () => completionSource(core, timelineKeyOf(roomId, threadRootId), spaceId),
    [core, roomId, threadRootId, spaceId],
  );

  /** Texts that went out with files while a word was being composed behind them. */
  const [sentMeanwhile] = useState<string[]>([]);
  /** Leads to the files that were sent last from here. */
  const toFiles = useRef<() => void>(undefined);
  const captionSent = (caption: string): void => {
    takeSent(typed, caption);
    const entered = staged.tilesOf(key).length === 0 ? typed.takeEntered(caption) : [];
    keepText(core, key, typed);
    toFiles.current?.();
    for (const text of entered) void send(text, toFiles.current);
  };
  const clearSent = (): void => {
    for (const caption of sentMeanwhile.splice(0)) captionSent(caption);
  };
  const clearSentLater = useEffectEvent(clearSent);
  useEffect(() => {
    const unfollow = staged.followSent(timelineKeyOf(roomId, threadRootId), (caption) => {
      sentMeanwhile.push(caption);
      betweenWords(clearSentLater);
    });
    return () => {
      unfollow();
      clearSentLater();
    };
  }, [staged, roomId, threadRootId, sentMeanwhile]);

  const takeBackText = (markdown: string): void => {
    typed.takeBack(markdown);
    keepDraft(core, key, typed);
  };

  /** Sends a text that has left the box by now. */
  const send = async (markdown: string, toPresent = presentLater()): Promise<void> => {
    const reply = replying.take();
    const isStillIdle = stillIdle();
    const behind = new ValueStore("");
    /** What the reader wrote is not lost, whatever they have written since and wherever they are by now. */
    const takeBack = (): void => {
      reply?.giveBack();
      // What was written behind a command is for the same person.
      const text = [markdown, behind.snapshot()].filter(Boolean).join("\n");
      if (isShown()) takeBackText(text);
      else leftTexts.takeBack(key, text);
    };
    let { changes } = typed;
    /** They may have come back and written there, and have left again. */
    const hasRoom = (): boolean =>
      isBlankMarkdown(typed.text) && typed.changes === changes && (isShown() || !leftTexts.holds(key));
    const giveBack = (): void => {
      if (hasRoom()) takeBack();
      else reply?.giveBack();
    };
    const carryOut = async (command: () => Promise<void>): Promise<void> => {
      if (emptiedIfHolding(typed, markdown)) keepText(core, key, typed);
      changes = typed.changes;
      try {
        await command();
      } catch (error) {
        if (hasRoom()) takeBack();
        throw error;
      }
    };
    let outcome: SendOutcome;
    try {
      const sending = core.sendMarkdown(key, markdown, reply?.to);
      const opening =
        commandOf(markdown)?.command === "Msg" && steps.opener.openMade(conversationOf(sending), { words: behind });
      // The core drops a draft only where the sent text was all of it. The reader may leave before it has answered.
      typed.noteSent(markdown);
      if (typed.hasDraft && typed.isUnkept) keepText(core, key, typed);
      await opening;
      outcome = await sending;
    } catch (error) {
      takeBack();
      logger.warn("a message could not be sent", { ...key, error });
      toast({ kind: "Failure", text: "The message could not be sent." });
      return;
    }
    if (outcome.kind === "Sent") toPresent();
    const { leave } = steps;
    await answerOutcome(outcome, { takeBack, giveBack, carryOut, toast, moderate, leave, isStillIdle });
  };

  return {
    complete,
    draftIn,
    takeBack: takeBackText,
    isEmpty: () => typed.text === "",
    changed: (markdown) => {
      typed.typed(markdown);
      if (isOpen && typed.hasDraft) keepText(core, key, typed);
    },
    submit: (entered) => {
      if (!canSend()) return;
      const isInBox = entered === typed.text;
      clearSent();
      const markdown = isInBox ? typed.text : entered;
      if (!isOpen && !isBlankMarkdown(markdown)) presentLater()();
      if (files.tiles.length > 0) {
        typed.noteEnter();
        toFiles.current = presentLater();
        files.send({ markdown: typed.text, takeReply: replying.take });
      } else if (!isBlankMarkdown(markdown)) {
        // The box is empty at once: the reader writes on while the message goes.
        typed.put("");
        void send(markdown);
      }
    },
    seed: (markdown) => putSeed(core, key, typed, markdown),
    expectDraft: (draft, isShown) => typed.expectDraft(draft, isShown),
  };
}
