/*
 * Lists, renames and signs out the devices of the signed-in user. Everything rests on the
 * homeserver's device list: it is read for display, and read again after a failed request to see
 * whether the change took effect all the same. Renames run as errands, while a sign-out is tried
 * without a password first and repeated with one if the homeserver asks for it.
 */
import { CoreError } from "../../shared/core-error.ts";
import type { ResumeWay } from "../../shared/core-port/account.ts";
import type { OwnDevice, SignOutRoute } from "../../shared/core-port/encryption.ts";
import { present } from "../../shared/core-port/present.ts";
import { LATEST_MS, readList } from "../event-reader.ts";
import { type Content, number, record, text } from "../matrix-event.ts";
import { openErrands } from "../session/errands.ts";
import { unlessDone } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { givenName } from "../text/given-name.ts";
import type { CryptoLink } from "./crypto-link.ts";
import { verifiedDevices } from "./identity-facts.ts";
import { approvalOf, withPassword } from "./interactive-approval.ts";

/** What the homeserver says of a device. It has null where there is nothing to say. */
export function readDevice(value: unknown): Pick<OwnDevice, "id" | "name" | "lastSeenMs"> | undefined {
  const { device_id, display_name, last_seen_ts } = record(value) ?? {};
  const id = text(device_id);
  // A null or absent time becomes 0, which the range check below turns into no time at all.
  const seen = number(last_seen_ts) ?? 0;
  const isTime = seen > 0 && seen <= LATEST_MS;
  return id ? present({ id, name: givenName(display_name), lastSeenMs: isTime ? seen : undefined }) : undefined;
}

/** The reader's devices: listing, naming and signing them out. */
export function deviceOperations(context: SessionContext, link: CryptoLink, way: ResumeWay) {
  const { homeserver, userId, deviceId } = context;
  const known = async () => readList((await homeserver.devices()).devices, readDevice);
  // A failure counts as success if the list no longer has the device, as after a lost answer. If
  // the device is still there, the error goes on to the caller, which needs it to find the request
  // for a password.
  const signOut = (device: string, auth?: Content): Promise<unknown> =>
    homeserver
      .deleteDevices([device], auth)
      .catch(unlessDone(async () => (await known()).every(({ id }) => id !== device)));

  // Names as the homeserver last told them, by device id. It is filled when an errand learns and
  // loses a device's entry after each try to rename it.
  const toldNames = new Map<string, string | undefined>();
  const names = openErrands<{ readonly device: string; readonly name: string }>(context, "device-names", {
    about: ({ device }) => device,
    async learn() {
      for (const { id, name } of await known()) toldNames.set(id, name);
    },
    stands: ({ device }) => toldNames.get(device),
    async work({ device, name }, by) {
      // The list holds names that went through givenName, so the wanted name has to go through it
      // too. Otherwise a name with a leading space would never match.
      const isNamed = async (): Promise<boolean> =>
        (await known()).some((one) => one.id === device && one.name === givenName(name));
      // No sync tells of its next name: the next one who asks for another learns of it anew.
      const forget = (): unknown => toldNames.delete(device);
      // Forgetting comes after the check and also after a failure, since in both cases the
      // remembered name may no longer be the present one.
      await by.homeserver.renameDevice(device, name).catch(unlessDone(isNamed)).finally(forget);
    },
  });

  return {
    async devices(): Promise<readonly OwnDevice[]> {
      const [devices, verified] = await Promise.all([
        known(),
        link.crypto().then((crypto) => verifiedDevices(crypto, userId, 1)),
      ]);
      return devices.map((device) => ({
        ...device,
        isVerified: verified.has(device.id),
        isThisDevice: device.id === deviceId,
      }));
    },
    renameDevice: (device: string, name: string): Promise<void> => names.run({ device, name }),
    async deviceSignOutRoute(device: string): Promise<SignOutRoute> {
      if (way === "Password") return { kind: "Password" };
      const { account_management_uri: page } = (await (await link.client()).getAuthMetadata()) as {
        account_management_uri?: string;
      };
      if (page === undefined) throw new CoreError({ kind: "Failed", message: "the homeserver names no account page" });
      // Setting the parameters on a parsed URL escapes the device id and keeps a query that the
      // page's address already has.
      const url = new URL(page);
      url.searchParams.set("action", "org.matrix.device_delete");
      url.searchParams.set("device_id", device);
      return { kind: "AccountPage", url: url.href };
    },
    async signOutDevice(device: string, password?: string): Promise<void> {
      try {
        // Sent without a password to obtain the session that the approval has to name. Where no
        // approval is asked for, the device is signed out by this request already.
        await signOut(device);
      } catch (error) {
        const approval = approvalOf(error);
        // Errors that are no request for a password, such as a lost network, leave here unchanged.
        if (approval?.kind !== "Password") throw error;
        await withPassword(userId, password ?? "", approval.session, (auth) => signOut(device, auth));
      }
    },
  };
}
