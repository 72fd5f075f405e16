import { reasonOf } from "../../shared/core-error.ts";
import type { CustomStatus } from "../../shared/core-port/people.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { backgroundWork } from "../background-work.ts";
import { pause } from "../pause.ts";
import type { Presence } from "../session/homeserver.ts";
import { HomeserverError, whereNotOffered, whereRefused } from "../session/homeserver-error.ts";
import { type SessionContext, writing } from "../session/session-context.ts";
import { waitAfter } from "../session/wait-after.ts";
import { changeAccountData } from "../sync/own-step.ts";
import { STATUS_FIELD, statusLine } from "./custom-status.ts";
import type { ServerFeatures } from "./server-features.ts";
import { STATUS_DATA, type StatusWord, withWord } from "./status-data.ts";
import type { KeptStatusWord } from "./status-word.ts";

const log = new Logger("matrix-core/people/status-spreading");

/** The turns of what goes out: to the reader's own devices and profile, and to others. */
const SPREADING = "own status";
const TELLING = "own presence";

interface SpreadingOptions {
  readonly word: KeptStatusWord;
  /** What others are to see now. */
  readonly seen: () => { readonly presence: Presence; readonly custom: CustomStatus | undefined };
  readonly features: () => ServerFeatures;
  /** Completes once the homeserver has told them. */
  readonly featuresRead: Promise<void>;
  /** The homeserver refuses a word for good. */
  readonly onRefused: (word: StatusWord, reason: string) => void;
}

/** Tells the homeserver of the reader's status. */
export function openStatusSpreading(context: SessionContext, options: SpreadingOptions) {
  const { turns, network, closing } = context;
  const by = writing(context, false);
  const { homeserver } = by;
  const { word, seen, features, featuresRead, onRefused } = options;
  let nextTryAt = 0;
  let isTold = true;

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

  /** Homeservers may take this every ten seconds only. Each try says what is in force by then, for all who wait. */
  const tellOthers = (): Promise<void> => {
    isTold = false;
    return turns.run(TELLING, () =>
      insist(async () => {
        if (isTold) return;
        const { presence, custom } = seen();
        isTold = true;
        try {
          await homeserver.setPresence(presence, custom ? statusLine(custom) : "");
        } catch (error) {
          isTold = false;
          throw error;
        }
      }),
    );
  };
  const writeData = (): Promise<void> => changeAccountData(by, STATUS_DATA, (latest) => withWord(latest, word.now));
  const writeProfile = async (): Promise<void> => {
    const { custom } = seen();
    if (custom) await homeserver.setProfileField(STATUS_FIELD, custom);
    else await homeserver.deleteProfileField(STATUS_FIELD).catch(whereRefused(["NotFound"], () => undefined));
  };

  /** Ends a word that is refused for good; any other failure is handed on. */
  const refuse = (said: StatusWord, error: unknown): void => {
    if (!(error instanceof HomeserverError) || error.mayPass) throw error;
    log.warn("the homeserver refuses the reader's status", { error });
    onRefused(said, reasonOf(error));
  };

  const tellHomeserver = async (): Promise<void> => {
    const said = word.now;
    const { presence, profileFields } = features();
    if (!said.chosen && !said.custom) return;
    try {
      await insist(writeData);
      if (said.custom && profileFields) await insist(writeProfile);
    } catch (error) {
      return refuse(said, error);
    }
    if (!said.custom || !presence) return word.settle(said);
    // That may take its time. What is said meanwhile need not wait for it.
    tellOthers()
      .catch(whereNotOffered(() => undefined))
      .then(() => word.settle(said))
      .catch((error: unknown) => refuse(said, error))
      .catch((error: unknown) => log.debug("others were not told of the reader's status", { error }));
  };

  return {
    /** Hands on what the reader has said, for as long as it takes. */
    spread: backgroundWork("telling the reader's status", closing, async () => {
      await featuresRead;
      await turns.run(SPREADING, tellHomeserver);
    }),
    /** Tells others alone: they would see the reader online for half a minute after they no longer sync as that. */
    disappear(): void {
      tellOthers().catch((error: unknown) => {
        log.debug("the homeserver was not told that the reader is invisible now", { error });
      });
    },
    /** Waits until nothing is on its way to the homeserver, but at most so long, and not where it takes nothing by then. */
    async settled(atMostMs: number): Promise<void> {
      if (nextTryAt > Date.now() + atMostMs) return;
      // What spreads ends with others yet to be told.
      const spreading = turns.run(SPREADING, async () => undefined);
      await within(
        atMostMs,
        spreading.then(() => turns.run(TELLING, async () => undefined)),
      );
    },
  };
}
