import { Logger } from "../../shared/log.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { homeserverError, isRequestFailure } from "../session/request-failure.ts";
import type { SessionContext } from "../session/session-context.ts";
import { waitAfter } from "../session/wait-after.ts";
import { type Told, told } from "../told.ts";
import type { CryptoLink } from "./crypto-link.ts";
import { learnIdentity, readIdentityFacts, recoveryKeyId } from "./identity-facts.ts";
import { takeLeftIdentity } from "./identity-reset.ts";
import { askingForKeys } from "./missing-keys.ts";
import { canAskForKeys, type IdentityFacts, needsBackupKey, recoveryStatusOf } from "./recovery-state.ts";
import { BACKUP_SECRET } from "./secret-storage.ts";
import { findUnsavedKey } from "./unsaved-key.ts";

const log = new Logger("matrix-core/crypto/identity-watch");

/** Several things change at once when keys arrive; they are looked at together. */
const SETTLE_MS = 100;
/**
 * While recovery is renewed, here or on another device, it looks for some steps as if it had to be set up. That takes the
 * reader's rooms off the screen, so nobody is told unless it stays so. Nor is anybody asked so soon for the key of a backup
 * that another device may be about to hand over.
 */
const RENEWAL_MS = 10_000;
const LONGEST_WAIT_MS = 60_000;
/** After so many failures in a row, a quarter of a minute, nobody is kept from their rooms until the homeserver can say. */
const FAILURES_AWAITED = 5;
const ACCOUNT_DATA = /^m\.(secret_storage|cross_signing|megolm_backup)\./;

const mustSetUp = (facts: IdentityFacts): boolean => recoveryStatusOf(facts) === "Disabled";

/** How the account's encryption stands, looked at anew whenever something of it changes. */
export interface IdentityWatch {
  readonly facts: Told<IdentityFacts>;
  /** Told when the homeserver goes on failing at these questions, though not at others, or knows none of them. */
  readonly stalled: Told<"Failing" | "Refused">;
  /**
   * Asks the homeserver now. Fails without a network. Where the reader has just entered their keys (`isEntered`), what is
   * found is no step of a renewal.
   */
  check(isEntered?: boolean): Promise<IdentityFacts>;
  /** Looks at what is known here. */
  look(): Promise<IdentityFacts>;
  close(): void;
}

export function watchIdentity(context: SessionContext, link: CryptoLink): IdentityWatch {
  const facts = told<IdentityFacts>();
  const stalled = told<"Failing" | "Refused">();
  let timer: NodeJS.Timeout | undefined;
  /** What the recovery key opens stands in the account's data, which the first answer brings. */
  let isSynced = false;
  let isClosed = false;
  let renewedSince: number | undefined;
  let failures = 0;
  /** The last question to the homeserver. From its answer on the encryption layer hears by itself of almost all changes. */
  let learnt: Promise<boolean> | undefined;
  /** The next look that comes by itself asks again. */
  let asksNext = false;

  const check = (isEntered?: boolean): Promise<IdentityFacts> => {
    learnt = undefined;
    return look(isEntered);
  };
  const look = async (isEntered = false): Promise<IdentityFacts> => {
    const crypto = await link.crypto();
    const asks = !learnt;
    learnt ??= learnIdentity(crypto, context);
    const answers = Promise.all([learnt, crypto.backupManager.keyBackupCheckInProgress]);
    const [hasIdentity] = await answers.catch((error: unknown) => {
      learnt = undefined;
      throw error;
    });
    const found = await readIdentityFacts(crypto, context, asks ? hasIdentity : undefined);
    if (isClosed) return found;
    askForKeys(found);
    const before = facts.value;
    const mayBeHandedOver = canAskForKeys(found) && needsBackupKey(found);
    const isUndone =
      before !== undefined &&
      ((mustSetUp(found) && !mustSetUp(before) && !isEntered) || (mayBeHandedOver && !needsBackupKey(before)));
    renewedSince = isUndone ? (renewedSince ?? performance.now()) : undefined;
    if (renewedSince === undefined || performance.now() - renewedSince >= RENEWAL_MS) {
      tellNew(found);
    } else {
      asksNext = true;
      lookIn(RENEWAL_MS);
      // The rest is told: a device that has just been verified is not to be called unverified meanwhile.
      if (needsBackupKey(found)) tellNew({ ...found, backup: "Locked" });
    }
    return found;
  };
  const tellNew = (now: IdentityFacts): void => {
    if (JSON.stringify(now) !== JSON.stringify(facts.value)) facts.tell(now);
  };
  const lookSoon = (): void => lookIn(SETTLE_MS);
  const askForKeys = askingForKeys(context, link, lookSoon);
  const lookIn = (ms: number): void => {
    if (isClosed || !isSynced) return;
    clearTimeout(timer);
    timer = setTimeout(() => {
      const looking = asksNext ? check() : look();
      asksNext = false;
      looking.then(
        () => {
          failures = 0;
        },
        (error: unknown) => {
          if (isClosed) return;
          const failure = isRequestFailure(error) ? homeserverError(error) : error;
          if (failure instanceof HomeserverError && failure.mayPass) {
            failures += 1;
            if (failures === FAILURES_AWAITED && failure.kind === "Server") stalled.tell("Failing");
            lookIn(waitAfter(failure, failures, LONGEST_WAIT_MS));
          } else {
            // What has changed would not be told again. Asked again, it would fail again.
            log.warn("the account's encryption could not be checked", { error });
            stalled.tell("Refused");
          }
        },
      );
    }, ms);
  };

  const unfollow = context.changes.follow(({ accountData }) => {
    // Another device may have begun a new backup.
    if (accountData.includes(BACKUP_SECRET)) asksNext = true;
    // Without a first answer every sync is a reason to ask again: the network is back.
    if (!facts.value || accountData.some((type) => ACCOUNT_DATA.test(type))) lookSoon();
  });
  link.whenOpen((crypto, event) => {
    const ofReader = (users: readonly string[]): void => {
      if (users.includes(context.userId)) lookSoon();
    };
    crypto.on(event.KeysChanged, lookSoon);
    crypto.on(event.KeyBackupStatus, lookSoon);
    crypto.on(event.KeyBackupDecryptionKeyCached, lookSoon);
    crypto.on(event.UserTrustStatusChanged, (user) => ofReader([user]));
    crypto.on(event.DevicesUpdated, (users) => ofReader(users));
  });
  const begin = async (): Promise<void> => {
    await context.synced;
    findUnsavedKey(context.own, recoveryKeyId(context.rooms));
    await takeLeftIdentity(context, link);
    isSynced = true;
    lookSoon();
  };
  void begin();

  return {
    facts,
    stalled,
    check,
    look,
    close() {
      isClosed = true;
      clearTimeout(timer);
      unfollow();
    },
  };
}
