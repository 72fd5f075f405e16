/*
 * Holds what the reader types in the status dialogue and saves it. The draft starts from the own
 * status at opening, is measured against limits read from the core, and is trimmed when it is
 * written. A save runs through useAttempt, which supplies the busy flag and the problem that the
 * dialogue shows.
 */
import { useState } from "react";
import { useAttempt } from "../../common/controls/dialogs/use-attempt.ts";
import type { PresenceHost } from "../../common/controls/people/profile-host.ts";
import { useIsShown } from "../../common/controls/use-is-shown.ts";
import { useRead } from "../../common/controls/use-read.ts";
import type { StatusCore } from "../../common/core/core.ts";
import { reasonOf } from "../../shared/core-error.ts";
import type { CustomStatus, CustomStatusLimits } from "../../shared/core-port/people.ts";
import { Logger } from "../../shared/log.ts";
import { type ClearAfter, clearAtOf, startingClearAfter } from "./clear-after.ts";
import { FAILED_WORDS } from "./presence-actions.ts";
import { NO_LIMITS, savedStatusOf, statusLimitsOf } from "./status-limits.ts";

const logger = new Logger("features/presence/use-status-draft");

const NOTHING: CustomStatus = { emoji: "", text: "" };

/**
 * A failed read becomes undefined, which the draft treats as no limits, so the reader can still
 * save.
 */
async function readLimits(core: Pick<StatusCore, "customStatusLimits">): Promise<CustomStatusLimits | undefined> {
  try {
    return await core.customStatusLimits();
  } catch (error) {
    logger.warn("the custom status's limits could not be read", { error });
    return undefined;
  }
}

/** A status that the reader writes, and its saving. What becomes of their status meanwhile doesn't touch it. */
export function useStatusDraft({ core, clock }: Pick<PresenceHost, "core" | "clock">, onClose: () => void) {
  // State without a setter keeps the status as it was on the first render, so later changes in the
  // core don't overwrite the draft.
  const [opened] = useState(core.ownStatus.snapshot);
  const [typed, setTyped] = useState(opened?.customStatus ?? NOTHING);
  const [clearAfter, chooseClearAfter] = useState<ClearAfter>(() => startingClearAfter(opened));
  const { busy: saving, problem, attempt } = useAttempt();
  const isShown = useIsShown();
  const read = useRead(core, [], readLimits);
  const limits = read === "Reading" || !read ? NO_LIMITS : statusLimitsOf(typed, read);
  const canSave = !saving && !limits.overLimits;

  const write = async (): Promise<void> => {
    const saved = savedStatusOf(typed);
    // With nothing left to save, saved is undefined and so is the end. The clock is read at the
    // save, not at opening.
    await core.setCustomStatus(saved, saved && clearAtOf(clearAfter, clock()));
    // The reader may have closed this dialogue and opened another, which a late onClose could
    // shut.
    if (isShown()) onClose();
  };
  const failed = (error: unknown): string => {
    logger.warn("the custom status could not be set", { error });
    return `${FAILED_WORDS.Set}: ${reasonOf(error)}`;
  };

  return {
    typed,
    // Built on the value before, so changing the text keeps the emoji, and the other way round.
    changeText: (text: string) => setTyped((before) => ({ ...before, text })),
    pickEmoji: (emoji: string) => setTyped((before) => ({ ...before, emoji })),
    clear: () => setTyped(NOTHING),
    clearAfter,
    chooseClearAfter,
    limits,
    saving,
    problem,
    canSave,
    // Checked here as well as on the button, so a second save can't start during the first, nor
    // one over the limits.
    save: () => {
      if (canSave) void attempt(write, failed);
    },
  };
}

export type StatusDraft = ReturnType<typeof useStatusDraft>;
