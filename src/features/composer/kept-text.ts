import { useEffect, useLayoutEffect, useState } from "react";
import { isBlankMarkdown } from "../../common/controls/editor/field-text.ts";
import type { Core } from "../../common/core/core.ts";
import type { LeftTexts } from "../../common/core/timeline/left-texts.ts";
import { Logger } from "../../shared/log.ts";
import { type TimelineKey, timelineKeyOf } from "../../shared/timeline-key.ts";
import type { TypedText } from "./typed-text.ts";

const logger = new Logger("features/composer/kept-text");

type KeepingCore = Pick<Core, "draft" | "keepDraft" | "setTyping">;

/** Keeps a text that was put into a box: nobody types it. Before the draft has come, it would take that one's place. */
export function keepDraft(core: KeepingCore, key: TimelineKey, typed: TypedText): void {
  if (!typed.hasDraft) return;
  typed.noteKept();
  core
    .keepDraft(key, typed.draft)
    .catch((error: unknown) => logger.warn("the draft could not be kept", { ...key, error }));
}

/** Keeps a box's text as the timeline's draft, and tells the room whether the reader is typing. */
export function keepText(core: KeepingCore, key: TimelineKey, typed: TypedText): void {
  keepDraft(core, key, typed);
  core
    .setTyping(key, !isBlankMarkdown(typed.text))
    .catch((error: unknown) => logger.warn("the typing notice could not be sent", { ...key, error }));
}

/** Begins a box with a text that another part of the page asked for. */
export function putSeed(core: KeepingCore, key: TimelineKey, typed: TypedText, markdown: string): void {
  typed.begin(markdown);
  keepDraft(core, key, typed);
}

/**
 * Puts the draft into the box once its timeline is open, unless the reader has begun to write by then. Gives whether the
 * first draft has come, or failed to.
 */
export function useKeptDraft(
  core: KeepingCore,
  { roomId, threadRootId }: TimelineKey,
  isOpen: boolean,
  typed: TypedText,
): boolean {
  const [draftIn, setDraftIn] = useState(false);
  useEffect(() => {
    if (!isOpen) return;
    const key = timelineKeyOf(roomId, threadRootId);
    let isCurrent = true;
    const read = async (): Promise<void> => {
      let isWriting = false;
      try {
        const draft = await core.draft(key);
        if (!isCurrent) return;
        isWriting = typed.isBegun;
        typed.takeDraft(draft ?? "");
      } catch (error) {
        logger.warn("the draft could not be read", { ...key, error });
      }
      if (!isCurrent) return;
      typed.hasDraft = true;
      if (isWriting) keepText(core, key, typed);
      setDraftIn(true);
    };
    void read();
    return () => {
      isCurrent = false;
    };
  }, [core, roomId, threadRootId, isOpen, typed]);
  return draftIn;
}

/** Begins the box with what the reader left in it. */
export function useLeftText(leftTexts: LeftTexts, { roomId, threadRootId }: TimelineKey, typed: TypedText): void {
  useLayoutEffect(() => {
    const key = timelineKeyOf(roomId, threadRootId);
    typed.takeLeft(leftTexts.take(key));
    return leftTexts.follow(
      key,
      () => typed.left,
      (markdown) => typed.add(markdown),
    );
  }, [leftTexts, roomId, threadRootId, typed]);
}
