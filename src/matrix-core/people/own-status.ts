import { CoreError } from "../../shared/core-error.ts";
import type { CustomStatus, OwnStatus, PanelLine, StatusChoice } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import { Logger } from "../../shared/log.ts";
import { type Content, number, text } from "../matrix-event.ts";
import { whereNotOffered } from "../session/homeserver-error.ts";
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
/** Timers can't wait longer at once. */
const LONGEST_WAIT_MS = 24 * 3_600_000;
/** After a status that ran out could not be cleared. */
const RETRY_MS = 60_000;

interface OwnStatusKeeper {
  readonly status: Told<OwnStatus>;
  readonly isQuiet: () => boolean;
  setStatus(choice: StatusChoice): Promise<void>;
  setIdle(idle: boolean): void;
  setCustomStatus(status?: CustomStatus, clearAtMs?: number): Promise<void>;
  /** The homeserver's features have been read. */
  featuresCame(): void;
  close(): void;
}

/** The status that the reader chose, what others see of it, and their custom status until it clears. */
export function keepOwnStatus(context: SessionContext, features: () => ServerFeatures): OwnStatusKeeper {
  const { homeserver, rooms, changes, setSyncPresence } = context;
  let isIdle = false;
  let timer: NodeJS.Timeout | undefined;
  const status = told<OwnStatus>();

  const kept = (): Content => rooms.accountData(0, TYPE) ?? {};
  let choice = choiceOf(kept());

  const effective = (): StatusChoice => (choice === "Online" && isIdle ? "Idle" : choice);
  /** Homeservers take whoever doesn't sync as online any more for online still, for half a minute, unless they are told. */
  const disappear = (custom: CustomStatus | undefined): void => {
    homeserver.setPresence("offline", custom ? statusLine(custom) : "").catch((error: unknown) => {
      log.debug("the homeserver was not told that the reader is invisible now", { error });
    });
  };
  const look = (): void => {
    const { presence, profileFields } = features();
    const clearsAtMs = number(kept().clears_at);
    const custom = clearsAtMs !== undefined && clearsAtMs <= Date.now() ? undefined : statusOfField(kept().status);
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
    if (presence && before !== "Invisible" && effective() === "Invisible") disappear(custom);
    clearTimeout(timer);
    if (clearsAtMs === undefined) return;
    const left = clearsAtMs - Date.now();
    timer = setTimeout(
      () => void (clearsAtMs <= Date.now() ? clear() : look()),
      left > 0 ? Math.min(left, LONGEST_WAIT_MS) : RETRY_MS,
    );
    timer.unref();
  };

  /** Keeps the status for the reader's other devices. */
  const keep = (change: Content): Promise<void> =>
    changeAccountData(context, TYPE, (before) => present({ ...before, ...change }));

  const setCustomStatus = async (given?: CustomStatus, clearAtMs?: number): Promise<void> => {
    const custom = given && statusOfField({ emoji: given.emoji.trim(), text: given.text.trim() });
    if (given && custom && !isWithinLimits({ emoji: given.emoji.trim(), text: given.text.trim() })) {
      throw new CoreError({ kind: "InvalidSetting", message: "the status is too long" });
    }
    const { presence, profileFields } = features();
    if (profileFields) {
      if (custom) await homeserver.setProfileField(STATUS_FIELD, custom);
      else await homeserver.deleteProfileField(STATUS_FIELD);
    }
    if (presence) {
      const line = custom ? statusLine(custom) : "";
      await homeserver.setPresence(PRESENCE[effective()], line).catch(whereNotOffered(() => undefined));
    }
    await keep({ status: custom, clears_at: custom && clearAtMs });
  };
  const clear = async (): Promise<void> => {
    look();
    // Another device, or the next start, clears it when this one can't.
    await setCustomStatus().catch((error: unknown) => log.warn("the custom status could not be cleared", { error }));
  };

  const unfollow = changes.follow(({ accountData }) => {
    if (!accountData.includes(TYPE)) return;
    choice = choiceOf(kept());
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
      await keep({ choice: next });
    },
    setIdle(idle) {
      isIdle = idle;
      look();
    },
    setCustomStatus,
    featuresCame: look,
    close() {
      clearTimeout(timer);
      unfollow();
    },
  };
}

function choiceOf(content: Content): StatusChoice {
  return CHOICES.find((choice) => choice === text(content.choice)) ?? "Online";
}
