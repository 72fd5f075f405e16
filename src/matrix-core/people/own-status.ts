import { CoreError } from "../../shared/core-error.ts";
import type { CustomStatus, OwnStatus, StatusChoice } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import { Logger } from "../../shared/log.ts";
import { atTime } from "../at-time.ts";
import { type Content, number } from "../matrix-event.ts";
import type { Presence } from "../session/homeserver.ts";
import type { SessionContext } from "../session/session-context.ts";
import { told } from "../told.ts";
import { isWithinLimits, statusOfField } from "./custom-status.ts";
import type { ServerFeatures } from "./server-features.ts";
import {
  CHOICES,
  choiceIn,
  customIn,
  effectiveIn,
  ownStatusOf,
  STATUS_DATA,
  type StatusWord,
  stampAfter,
  statusIn,
  withWord,
} from "./status-data.ts";
import { keepStatusRefusals } from "./status-refusals.ts";
import { openStatusSpreading } from "./status-spreading.ts";
import { keepStatusWord } from "./status-word.ts";

const log = new Logger("matrix-core/people/own-status");

const PRESENCE: Readonly<Record<StatusChoice, Presence>> = {
  Online: "online",
  Idle: "unavailable",
  DoNotDisturb: "unavailable",
  Invisible: "offline",
};

/**
 * The status that the reader chose, what others see of it, and their custom status until it clears. The reader's word
 * counts once it is on the disk; the homeserver follows, at the next start if need be.
 */
export function keepOwnStatus(context: SessionContext, features: () => ServerFeatures) {
  const { own, rooms, changes, setSyncPresence } = context;
  const word = keepStatusWord(own);
  const refusals = keepStatusRefusals(own);
  const status = told<OwnStatus>();
  const featuresRead = Promise.withResolvers<void>();
  let hasFeatures = false;
  let isIdle = false;
  let endWait: (() => void) | undefined;

  const inForce = (): Content => withWord(rooms.accountData(0, STATUS_DATA) ?? {}, word.now);
  const effective = (): StatusChoice => effectiveIn(inForce(), isIdle);

  const look = (): void => {
    const data = inForce();
    const before = status.value?.effective ?? "Invisible";
    const next = ownStatusOf(data, isIdle, features());
    if (JSON.stringify(next) !== JSON.stringify(status.value)) status.tell(next);
    setSyncPresence(PRESENCE[effective()], isIdle);
    if (next.supported && before !== "Invisible" && effective() === "Invisible") spreading.disappear();
    endWait?.();
    const clearsAtMs = number(data.clears_at);
    if (clearsAtMs === undefined) return;
    if (clearsAtMs > Date.now()) endWait = atTime(clearsAtMs, look);
    else if (hasFeatures) clear(Math.max(clearsAtMs, number(data.set_at) ?? 0));
  };
  const say = (news: StatusWord): void => {
    word.say(news);
    look();
    spreading.spread();
  };
  /** Takes the custom status back whose time is over; what was said since then stays. */
  const clear = (endedAt: number): void => {
    try {
      say({ custom: { set_at: endedAt }, before: undefined });
    } catch (error) {
      // Another device, or the next start, does it when this one can't.
      log.warn("a custom status could not be cleared in time", { error });
    }
  };

  /** Goes back to the status before. Where there is none, the word counts here, and the next start tries again. */
  const takeBack = ({ chosen, custom, before }: StatusWord, reason: string): void => {
    if (custom && before) {
      // A newer word is already on its way.
      if (word.now.custom !== custom) return;
      refusals.add({ change: custom.status ? "Set" : "Clear", reason });
      say({ custom: { ...before, set_at: stampAfter(custom.set_at) }, before: undefined });
    } else if (chosen) refusals.add({ change: "Pick", reason });
  };
  const spreading = openStatusSpreading(context, {
    word,
    seen: () => ({ presence: PRESENCE[effective()], custom: statusIn(inForce(), Date.now()) }),
    features,
    featuresRead: featuresRead.promise,
    onRefused: takeBack,
  });

  const unfollow = changes.follow(({ accountData }) => {
    if (accountData.includes(STATUS_DATA)) look();
  });
  look();
  spreading.spread();

  return {
    status,
    isQuiet: (): boolean => choiceIn(inForce()) === "DoNotDisturb",
    async setStatus(next: StatusChoice): Promise<void> {
      if (!CHOICES.includes(next)) throw new CoreError({ kind: "InvalidSetting", message: "that is no status" });
      say({ chosen: { choice: next, chosen_at: stampAfter(inForce().chosen_at) } });
    },
    setIdle(idle: boolean): void {
      isIdle = idle;
      look();
    },
    async setCustomStatus(given?: CustomStatus, clearAtMs?: number): Promise<void> {
      const trimmed = given && { emoji: given.emoji.trim(), text: given.text.trim() };
      if (trimmed && !isWithinLimits(trimmed)) {
        throw new CoreError({ kind: "InvalidSetting", message: "the status is too long" });
      }
      const status = trimmed && statusOfField(trimmed);
      const data = inForce();
      say({
        custom: present({ status, clears_at: status && clearAtMs, set_at: stampAfter(data.set_at) }),
        before: word.now.before ?? customIn(data),
      });
    },
    /** Tells once of each word that the homeserver refused, also of one from before. */
    followRefusals: refusals.follow,
    /** The first sync is through, and the homeserver's features have been read where it told them. */
    featuresCame(): void {
      hasFeatures = true;
      featuresRead.resolve();
      look();
    },
    settled: spreading.settled,
    close(): void {
      endWait?.();
      unfollow();
    },
  };
}
