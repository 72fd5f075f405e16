import type { CrossSigningKeyExport } from "@matrix-org/matrix-sdk-crypto-wasm";
import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import type { CoreIdentityReset } from "../interface.ts";
import type { Content } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { homeserverError, isRequestFailure } from "../session/request-failure.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import type { SessionContext } from "../session/session-context.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import type { CryptoLink } from "./crypto-link.ts";
import { OUTDATED_RECOVERY } from "./identity-facts.ts";
import { type Approval, approvalOf, withPassword } from "./interactive-approval.ts";
import { signDevice } from "./own-device.ts";
import { askForDevices } from "./people-devices.ts";

const log = new Logger("matrix-core/crypto/identity-reset");

/** How long the reader has to approve the reset on the account page, and how often the homeserver is asked meanwhile. */
const APPROVAL_LIMIT_MS = 2 * 60_000;
const APPROVAL_LOOK_MS = 2000;

/** How long the new identity's keys wait for a homeserver that is away, and how often they are sent meanwhile. */
const KEYS_LIMIT_MS = 60_000;
const KEYS_RETRY_MS = 2000;

/** Kept of a new identity, sealed, from before the homeserver gets it until this device has it: nobody else does. */
const NEW_IDENTITY = "crypto/new-identity";

interface NewIdentity {
  /** What the homeserver must take before anything else changes. */
  readonly publicKeys: Content;
  readonly privateKeys: PrivateKeys;
}

type PrivateKeys = Pick<CrossSigningKeyExport, "masterKey" | "self_signing_key" | "userSigningKey">;

/**
 * Begins a reset of the account's identity. The new identity is made apart, in memory, and until the homeserver has taken
 * its public keys nothing changes, here or there: a refusal costs nothing, and the reset can be tried again. Only then
 * does this device take the new identity, and `makeRecovery` gives the key of one that opens it.
 */
export async function startIdentityReset(
  context: SessionContext,
  link: CryptoLink,
  makeRecovery: () => Promise<string>,
): Promise<CoreIdentityReset> {
  const { homeserver, network, own, userId, deviceId, closing } = context;
  const crypto = await link.crypto();
  const identity = await makeIdentity(userId, deviceId);
  const ended = new AbortController();
  let isUploaded = false;
  let isTaken = false;

  /**
   * The homeserver may have taken the identity also when its answer was lost, and then nobody but this reset has its private
   * keys. So what fails is done again, which changes nothing where it was done.
   */
  const insist = async (work: () => Promise<unknown>): Promise<void> => {
    const limit = AbortSignal.any([closing, ended.signal, AbortSignal.timeout(KEYS_LIMIT_MS)]);
    for (;;) {
      try {
        await work();
        return;
      } catch (error) {
        const failure = isRequestFailure(error) ? homeserverError(error) : error;
        if (limit.aborted || !(failure instanceof HomeserverError) || !failure.mayBeDone) throw failure;
        await network.wait(KEYS_RETRY_MS, limit);
      }
    }
  };
  const upload = async (auth?: Content): Promise<void> => {
    if (!isUploaded) {
      keepNewIdentity(context, identity.privateKeys);
      await insist(() => homeserver.uploadIdentity({ ...identity.publicKeys, ...(auth ? { auth } : {}) }));
    }
    isUploaded = true;
    // From here on the old recovery key opens an identity that is gone. That must outlive a crash.
    keepValue(own, OUTDATED_RECOVERY, true);
    await insist(async () => {
      await askForDevices(crypto, [userId]);
      await takeIdentity(crypto, identity.privateKeys);
      // The signature may be refused, and come later.
      keepNewIdentity(context, undefined);
      await signDevice(crypto, deviceId);
    });
    isTaken = true;
  };

  let approval: Approval | undefined;
  try {
    // A homeserver that wants no approval takes the identity now.
    await upload();
  } catch (error) {
    approval = approvalOf(error);
    if (!approval) throw error;
  }

  const approve = async (password: string | undefined): Promise<void> => {
    if (isTaken || !approval) return;
    const { session } = approval;
    if (approval.kind === "Password") {
      await withPassword(userId, password ?? "", session, upload);
      return;
    }
    const limit = Date.now() + APPROVAL_LIMIT_MS;
    while (!isTaken) {
      try {
        await upload(session === undefined ? undefined : { session });
      } catch (error) {
        if (!approvalOf(error)) throw error;
        if (ended.signal.aborted) throw new CoreError({ kind: "Failed", message: "the identity reset ended" });
        if (Date.now() > limit) {
          throw new CoreError({ kind: "NotApproved", message: "the reset was not approved in time" });
        }
        await pause(APPROVAL_LOOK_MS, ended.signal);
      }
    }
  };

  return {
    confirmation: () => {
      if (isTaken || !approval) return { kind: "None" };
      return approval.kind === "Password" ? { kind: "Password" } : { kind: "AccountPage", url: approval.url };
    },
    async finish(password) {
      await approve(password);
      return makeRecovery();
    },
    cancel: async () => ended.abort(),
    close: () => ended.abort(),
  };
}

async function makeIdentity(userId: string, deviceId: string): Promise<NewIdentity> {
  const { DeviceId, OlmMachine, UserId } = await import("@matrix-org/matrix-sdk-crypto-wasm");
  const apart = await OlmMachine.initialize(new UserId(userId), new DeviceId(deviceId));
  try {
    const { uploadSigningKeysRequest } = await apart.bootstrapCrossSigning(true);
    const made = await apart.exportCrossSigningKeys();
    if (!made) throw new Error("no new identity could be made");
    const { masterKey, self_signing_key, userSigningKey } = made;
    const privateKeys = { masterKey, self_signing_key, userSigningKey };
    return { publicKeys: JSON.parse(uploadSigningKeysRequest.body), privateKeys };
  } finally {
    apart.close();
  }
}

function keepNewIdentity({ own, vault }: SessionContext, keys: PrivateKeys | undefined): void {
  const sealed = keys && Buffer.from(vault.sealJson(NEW_IDENTITY, keys)).toString("base64");
  own.durably(() => keepValue(own, NEW_IDENTITY, sealed));
}

/**
 * Takes the identity that the homeserver has from an attempt, or an earlier run, which ended before this device had it; says
 * whether there was one. Never fails.
 */
export async function takeLeftIdentity(context: SessionContext, link: CryptoLink): Promise<boolean> {
  const { own, vault, userId, deviceId } = context;
  const sealed = keptValue<string>(own, NEW_IDENTITY);
  if (sealed === undefined) return false;
  try {
    const crypto = await link.crypto();
    await askForDevices(crypto, [userId]);
    const keys = vault.openJson<PrivateKeys>(NEW_IDENTITY, Buffer.from(sealed, "base64"));
    const isTaken = await takeIdentity(crypto, keys).then(
      () => true,
      () => false,
    );
    if (isTaken) keepValue(own, OUTDATED_RECOVERY, true);
    keepNewIdentity(context, undefined);
    if (isTaken) await signDevice(crypto, deviceId);
    return isTaken;
  } catch (error) {
    log.warn("a new identity that was left could not be taken", { error });
    return false;
  }
}

/** Makes the account's identity, of which the homeserver has just told, this device's own; fails where the keys are another one's. */
export async function takeIdentity(
  { olmMachine }: SdkCrypto,
  { masterKey, self_signing_key, userSigningKey }: PrivateKeys,
): Promise<void> {
  const taken = await olmMachine.importCrossSigningKeys(masterKey, self_signing_key, userSigningKey);
  if (!taken.hasMaster || !taken.hasSelfSigning || !taken.hasUserSigning) {
    throw new Error("the new identity was not taken over");
  }
}
