import { CoreError } from "../../shared/core-error.ts";
import type { CustomStatus, OwnStatus, PanelLine, StatusChoice } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { atTime } from "../at-time.ts";
import { backgroundWork } from "../background-work.ts";
import { type Content, number, text } from "../matrix-event.ts";
import { whereNotOffered, whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { changeAccountData } from "../sync/own-step.ts";
import type { Presence } from "../sync/sync-loop.ts";
import { type Told, told } from "../told.ts";
import { isWithinLimits, STATUS_FIELD, statusLine, statusOfField } from "./custom-status.ts";
import type { ServerFeatures } from "./server-features.ts";

const log = new Logger("matrix-core/people/own-status");

/** The reader's status on all their devices: {choice, status, clears_at}. */
const TYPE = "io.talvero.status";

const CHOICES: readonly StatusChoice[] = ["Online", "Idle", "DoNotDisturb", "Invisible"];
const PRESENCE: Readonly<Record<StatusChoice, Presence>> = {
  Online: "online",
  Idle: "unavailable",
  DoNotDisturb: "unavailable",
  Invisible: "offline",
};

const PATIENCE_MS = 2000;

interface OwnStatusKeeper {
  readonly status: Told<OwnStatus>;
  readonly isQuiet: () => boolean;
  setStatus(choice: StatusChoice): Promise<void>;
  setIdle(idle: boolean): void;
  setCustomStatus(status?: CustomStatus, clearAtMs?: number): Promise<void>;
  /** The first sync is through, and the homeserver's features have been read where it told them. */
  featuresCame(): void;
  close(): void;
}

/** The status that the reader chose, what others see of it, and their custom status until it clears. */
export function keepOwnStatus(context: SessionContext, features: () => ServerFeatures): OwnStatusKeeper {
  const { homeserver, rooms, changes, turns, closing, setSyncPresence } = context;
  let isIdle = false;
  let hasFeatures = false;
  let endWait: (() => void) | undefined;
  const status = told<OwnStatus>();

  const kept = (): Content => rooms.accountData(0, TYPE) ?? {};
  let choice = choiceOf(kept());
  let keptChoice = choice;
  /** Choices on their way to the reader's other devices. */
  let choosing = 0;
  /** The custom status that others are being told, until the account's data has it. */
  let coming: { readonly custom: CustomStatus | undefined } | undefined;

  const effective = (): StatusChoice => (choice === "Online" && isIdle ? "Idle" : choice);
  /** Each telling waits for the one before and says what is in force by then, so that others are left with the latest. */
  const tellOthers = (): Promise<unknown> =>
    turns.run("own presence", () => {
      const custom = coming ? coming.custom : customOf(kept(), Date.now());
      return homeserver.setPresence(PRESENCE[effective()], custom ? statusLine(custom) : "");
    });
  /** Homeservers take whoever doesn't sync as online any more for online still, for half a minute, unless they are told. */
  const disappear = (): void => {
    tellOthers().catch((error: unknown) => {
      log.debug("the homeserver was not told that the reader is invisible now", { error });
    });
  };
  const look = (): void => {
    const { presence, profileFields } = features();
    const now = Date.now();
    const clearsAtMs = number(kept().clears_at);
    const custom = customOf(kept(), now);
    const isQuiet = choice === "DoNotDisturb";
    const panelLine: PanelLine = custom
      ? { kind: "Custom", custom }
      : presence || isQuiet
        ? { kind: "Status", status: effective() }
        : { kind: "UserId" };
    const next = present({
      supported: presence,
      choice,
      effective: effective(),
      panelDot: presence || isQuiet ? effective() : undefined,
      panelLine,
      canSetCustomStatus: presence || profileFields,
      customStatus: custom,
      clearsAtMs: custom && clearsAtMs,
    });
    const before = status.value?.effective ?? "Invisible";
    if (JSON.stringify(next) !== JSON.stringify(status.value)) status.tell(next);
    setSyncPresence(PRESENCE[effective()], isIdle);
    if (presence && before !== "Invisible" && effective() === "Invisible") disappear();
    endWait?.();
    if (clearsAtMs === undefined) return;
    if (clearsAtMs > now) endWait = atTime(clearsAtMs, look);
    else if (hasFeatures) clear();
  };

  /** Keeps the status for the reader's other devices. */
  const keep = (change: Content): Promise<void> =>
    changeAccountData(context, TYPE, (before) => present({ ...before, ...change }));

  const writeCustomStatus = async (custom?: CustomStatus, clearAtMs?: number): Promise<void> => {
    const { presence, profileFields } = features();
    if (profileFields) {
      if (custom) await homeserver.setProfileField(STATUS_FIELD, custom);
      else await homeserver.deleteProfileField(STATUS_FIELD);
    }
    coming = { custom };
    try {
      // Where the homeserver takes one in ten seconds, others hear of this one a little later.
      if (presence) await within(PATIENCE_MS, tellOthers().catch(whereNotOffered(() => undefined)));
      await keep({ status: custom, clears_at: custom && clearAtMs });
    } finally {
      coming = undefined;
    }
  };
  const inTurn = (write: () => Promise<void>): Promise<void> => turns.run("custom status", write);
  /** Another device, or the next start, clears it when this one can't. */
  const clear = backgroundWork("clearing the custom status", closing, () =>
    inTurn(async () => {
      if (!hasRunOut(kept(), Date.now())) return;
      // Another device may have written a newer one, which the sync has yet to tell: after a sleep of this one, say.
      const latest = await homeserver.accountData(TYPE).catch(whereRefused(["NotFound"], (): Content => ({})));
      if (hasRunOut(latest, Date.now())) await writeCustomStatus();
    }),
  );

  const unfollow = changes.follow(({ accountData }) => {
    if (!accountData.includes(TYPE)) return;
    const next = choiceOf(kept());
    // Only another device's choice counts here: what was kept before takes back nothing that was chosen since.
    if (next !== keptChoice && choosing === 0) choice = next;
    keptChoice = next;
    look();
  });
  look();

  return {
    status,
    isQuiet: () => choice === "DoNotDisturb",
    /** In force at once; it fails when the reader's other devices can't be told. */
    async setStatus(next) {
      if (!CHOICES.includes(next)) throw new CoreError({ kind: "InvalidSetting", message: "that is no status" });
      choice = next;
      look();
      choosing += 1;
      try {
        await keep({ choice: next });
      } finally {
        choosing -= 1;
      }
    },
    setIdle(idle) {
      isIdle = idle;
      look();
    },
    async setCustomStatus(given, clearAtMs) {
      const trimmed = given && { emoji: given.emoji.trim(), text: given.text.trim() };
      if (trimmed && !isWithinLimits(trimmed)) {
        throw new CoreError({ kind: "InvalidSetting", message: "the status is too long" });
      }
      await inTurn(() => writeCustomStatus(trimmed && statusOfField(trimmed), clearAtMs));
    },
    featuresCame() {
      hasFeatures = true;
      look();
    },
    close() {
      endWait?.();
      unfollow();
    },
  };
}

function choiceOf(content: Content): StatusChoice {
  return CHOICES.find((choice) => choice === text(content.choice)) ?? "Online";
}

const hasRunOut = ({ clears_at }: Content, now: number): boolean =>
  (number(clears_at) ?? Number.POSITIVE_INFINITY) <= now;

/** The custom status in force. */
function customOf(content: Content, now: number): CustomStatus | undefined {
  return hasRunOut(content, now) ? undefined : statusOfField(content.status);
}
