import { CoreError, reasonOf } from "../../shared/core-error.ts";
import type { CustomStatus, OwnStatus, PanelLine, StatusChoice, StatusRefusal } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { atTime } from "../at-time.ts";
import { backgroundWork } from "../background-work.ts";
import type { Follower } from "../interface.ts";
import { type Content, number } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import type { Presence } from "../session/homeserver.ts";
import { HomeserverError, whereNotOffered, whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { waitAfter } from "../session/wait-after.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import { changeAccountData } from "../sync/own-step.ts";
import { type Told, told } from "../told.ts";
import { isWithinLimits, STATUS_FIELD, statusLine, statusOfField } from "./custom-status.ts";
import type { ServerFeatures } from "./server-features.ts";
import { CHOICES, choiceIn, customIn, type StatusWord, stampAfter, statusIn, withWord } from "./status-data.ts";

const log = new Logger("matrix-core/people/own-status");

/** The reader's status on all their devices. */
const TYPE = "io.talvero.status";
const WORD = "people/status-word";
const REFUSAL = "people/status-refusal";
/** The turns of what goes out: to the reader's own devices and profile, and to others. */
const SPREADING = "own status";
const TELLING = "own presence";

const PRESENCE: Readonly<Record<StatusChoice, Presence>> = {
  Online: "online",
  Idle: "unavailable",
  DoNotDisturb: "unavailable",
  Invisible: "offline",
};

interface OwnStatusKeeper {
  readonly status: Told<OwnStatus>;
  readonly isQuiet: () => boolean;
  setStatus(choice: StatusChoice): void;
  setIdle(idle: boolean): void;
  setCustomStatus(status?: CustomStatus, clearAtMs?: number): void;
  /** Tells once of each word that the homeserver refused, also of one from before. */
  followRefusals(onRefusal: (refusal: StatusRefusal) => void): Follower;
  /** The first sync is through, and the homeserver's features have been read where it told them. */
  featuresCame(): void;
  /** Waits until nothing is on its way to the homeserver, but at most so long, and not where it takes nothing by then. */
  settled(atMostMs: number): Promise<void>;
  close(): void;
}

/**
 * The status that the reader chose, what others see of it, and their custom status until it clears. The reader's word
 * counts once it is on the disk; the homeserver follows, at the next start if need be.
 */
export function keepOwnStatus(context: SessionContext, features: () => ServerFeatures): OwnStatusKeeper {
  const { homeserver, own, rooms, changes, turns, network, closing, setSyncPresence } = context;
  let isIdle = false;
  const featuresRead = Promise.withResolvers<void>();
  let hasFeatures = false;
  let endWait: (() => void) | undefined;
  const status = told<OwnStatus>();
  const refusals = new Listeners<[StatusRefusal]>();

  let word = keptValue<StatusWord>(own, WORD) ?? {};
  const keepWord = (next: StatusWord): void => {
    own.durably(() => keepValue(own, WORD, next.chosen || next.custom ? next : undefined));
    word = next;
  };
  const inForce = (): Content => withWord(rooms.accountData(0, TYPE) ?? {}, word);
  const choice = (): StatusChoice => choiceIn(inForce());
  const custom = (): CustomStatus | undefined => statusIn(inForce(), Date.now());
  const effective = (): StatusChoice => (choice() === "Online" && isIdle ? "Idle" : choice());

  const look = (): void => {
    const { presence, profileFields } = features();
    const data = inForce();
    const clearsAtMs = number(data.clears_at);
    const customStatus = custom();
    const isQuiet = choice() === "DoNotDisturb";
    const panelLine: PanelLine = customStatus
      ? { kind: "Custom", custom: customStatus }
      : presence || isQuiet
        ? { kind: "Status", status: effective() }
        : { kind: "UserId" };
    const next = present({
      supported: presence,
      choice: choice(),
      effective: effective(),
      panelDot: presence || isQuiet ? effective() : undefined,
      panelLine,
      canSetCustomStatus: presence || profileFields,
      customStatus,
      clearsAtMs: customStatus && clearsAtMs,
    });
    const before = status.value?.effective ?? "Invisible";
    if (JSON.stringify(next) !== JSON.stringify(status.value)) status.tell(next);
    setSyncPresence(PRESENCE[effective()], isIdle);
    if (presence && before !== "Invisible" && effective() === "Invisible") disappear();
    endWait?.();
    if (clearsAtMs === undefined) return;
    if (clearsAtMs > Date.now()) endWait = atTime(clearsAtMs, look);
    else if (hasFeatures) clear(Math.max(clearsAtMs, number(data.set_at) ?? 0));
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

  let nextTryAt = 0;
  /** Asks until the homeserver has taken it, or refuses it for good. */
  const insist = async (ask: () => Promise<unknown>): Promise<void> => {
    for (let failures = 1; ; failures += 1) {
      try {
        await ask();
        return;
      } catch (error) {
        if (closing.aborted || !(error instanceof HomeserverError) || !error.mayPass) throw error;
        const wait = waitAfter(error, failures);
        nextTryAt = Date.now() + wait;
        await (error.kind === "Network" ? network.wait(wait, closing) : pause(wait, closing));
      }
    }
  };

  let isTold = true;
  /** Homeservers may take this every ten seconds only. Each try says what is in force by then, for all who wait. */
  const tellOthers = (): Promise<void> => {
    isTold = false;
    return turns.run(TELLING, () =>
      insist(async () => {
        if (isTold) return;
        const said = custom();
        isTold = true;
        try {
          await homeserver.setPresence(PRESENCE[effective()], said ? statusLine(said) : "");
        } catch (error) {
          isTold = false;
          throw error;
        }
      }),
    );
  };
  /** Homeservers take whoever doesn't sync as online any more for online still, for half a minute, unless they are told. */
  const disappear = (): void => {
    tellOthers().catch((error: unknown) => {
      log.debug("the homeserver was not told that the reader is invisible now", { error });
    });
  };
  const writeData = (): Promise<void> => changeAccountData(context, TYPE, (latest) => withWord(latest, word));
  const writeProfile = async (): Promise<void> => {
    const said = custom();
    if (said) await homeserver.setProfileField(STATUS_FIELD, said);
    else await homeserver.deleteProfileField(STATUS_FIELD).catch(whereRefused(["NotFound"], () => undefined));
  };

  /** Goes back to the status before where the homeserver refuses a word for good; any other failure is handed on. */
  const takeBack = ({ chosen, custom, before }: StatusWord, error: unknown): void => {
    if (!(error instanceof HomeserverError) || error.mayPass) throw error;
    log.warn("the homeserver refuses the reader's status", { error });
    const reason = reasonOf(error);
    if (custom && before) {
      // A newer word is already on its way.
      if (word.custom !== custom) return;
      refuse({ change: custom.status ? "Set" : "Clear", reason });
      say({ custom: { ...before, set_at: stampAfter(custom.set_at) }, before: undefined });
    } else if (chosen) refuse({ change: "Pick", reason });
    // Where there is nothing to go back to, it counts here, and the next start tries again.
  };
  const settle = ({ chosen, custom }: StatusWord): void => {
    const isCustomLeft = word.custom !== custom;
    keepWord({
      chosen: word.chosen === chosen ? undefined : word.chosen,
      custom: isCustomLeft ? word.custom : undefined,
      before: isCustomLeft ? word.before : undefined,
    });
  };
  const tellHomeserver = async (): Promise<void> => {
    const said = word;
    const { chosen, custom } = said;
    const { presence, profileFields } = features();
    if (!chosen && !custom) return;
    try {
      await insist(writeData);
      if (custom && profileFields) await insist(writeProfile);
    } catch (error) {
      return takeBack(said, error);
    }
    if (!custom || !presence) return settle(said);
    // That may take its time. What is said meanwhile need not wait for it.
    tellOthers()
      .catch(whereNotOffered(() => undefined))
      .then(() => settle(said))
      .catch((error: unknown) => takeBack(said, error))
      .catch((error: unknown) => log.debug("others were not told of the reader's status", { error }));
  };
  const spread = backgroundWork("telling the reader's status", closing, async () => {
    await featuresRead.promise;
    await turns.run(SPREADING, tellHomeserver);
  });
  const say = (news: StatusWord): void => {
    keepWord({ ...word, ...news });
    look();
    spread();
  };

  const refuse = (refusal: StatusRefusal): void => {
    keepValue(own, REFUSAL, refusal);
    tellRefusal();
  };
  const tellRefusal = (): void => {
    const refusal = keptValue<StatusRefusal>(own, REFUSAL);
    if (!refusal || refusals.isEmpty) return;
    keepValue(own, REFUSAL, undefined);
    refusals.tell(refusal);
  };

  const unfollow = changes.follow(({ accountData }) => {
    if (accountData.includes(TYPE)) look();
  });
  look();
  spread();

  return {
    status,
    isQuiet: () => choice() === "DoNotDisturb",
    setStatus(next) {
      if (!CHOICES.includes(next)) throw new CoreError({ kind: "InvalidSetting", message: "that is no status" });
      say({ chosen: { choice: next, chosen_at: stampAfter(inForce().chosen_at) } });
    },
    setIdle(idle) {
      isIdle = idle;
      look();
    },
    setCustomStatus(given, clearAtMs) {
      const trimmed = given && { emoji: given.emoji.trim(), text: given.text.trim() };
      if (trimmed && !isWithinLimits(trimmed)) {
        throw new CoreError({ kind: "InvalidSetting", message: "the status is too long" });
      }
      const status = trimmed && statusOfField(trimmed);
      const data = inForce();
      say({
        custom: present({ status, clears_at: status && clearAtMs, set_at: stampAfter(data.set_at) }),
        before: word.before ?? customIn(data),
      });
    },
    followRefusals(onRefusal) {
      const close = refusals.add(onRefusal);
      tellRefusal();
      return { close };
    },
    featuresCame() {
      hasFeatures = true;
      featuresRead.resolve();
      look();
    },
    async settled(atMostMs) {
      if (nextTryAt > Date.now() + atMostMs) return;
      // What spreads ends with others yet to be told.
      const spreading = turns.run(SPREADING, async () => undefined);
      await within(
        atMostMs,
        spreading.then(() => turns.run(TELLING, async () => undefined)),
      );
    },
    close() {
      endWait?.();
      unfollow();
    },
  };
}
