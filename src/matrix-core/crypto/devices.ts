import { CoreError } from "../../shared/core-error.ts";
import type { ResumeWay } from "../../shared/core-port/account.ts";
import type { OwnDevice, SignOutRoute } from "../../shared/core-port/encryption.ts";
import { present } from "../../shared/core-port/present.ts";
import { LATEST_MS, readList } from "../event-reader.ts";
import { number, record, text } from "../matrix-event.ts";
import type { SessionContext } from "../session/session-context.ts";
import { givenName } from "../text/given-name.ts";
import type { CryptoLink } from "./crypto-link.ts";
import { verifiedDevices } from "./identity-facts.ts";
import { approvalOf, withPassword } from "./interactive-approval.ts";

/** What the homeserver says of a device. It has null where there is nothing to say. */
export function readDevice(value: unknown): Pick<OwnDevice, "id" | "name" | "lastSeenMs"> | undefined {
  const { device_id, display_name, last_seen_ts } = record(value) ?? {};
  const id = text(device_id);
  const seen = number(last_seen_ts) ?? 0;
  const isTime = seen > 0 && seen <= LATEST_MS;
  return id ? present({ id, name: givenName(display_name), lastSeenMs: isTime ? seen : undefined }) : undefined;
}

/** The reader's devices: listing, naming and signing them out. */
export function deviceOperations({ homeserver, userId, deviceId }: SessionContext, link: CryptoLink, way: ResumeWay) {
  return {
    async devices(): Promise<readonly OwnDevice[]> {
      const [{ devices }, verified] = await Promise.all([
        homeserver.devices(),
        link.crypto().then((crypto) => verifiedDevices(crypto, userId)),
      ]);
      return readList(devices, readDevice).map((device) => ({
        ...device,
        isVerified: verified.has(device.id),
        isThisDevice: device.id === deviceId,
      }));
    },
    async renameDevice(device: string, name: string): Promise<void> {
      await homeserver.renameDevice(device, name);
    },
    async deviceSignOutRoute(device: string): Promise<SignOutRoute> {
      if (way === "Password") return { kind: "Password" };
      const { account_management_uri: page } = (await (await link.client()).getAuthMetadata()) as {
        account_management_uri?: string;
      };
      if (page === undefined) throw new CoreError({ kind: "Failed", message: "the homeserver names no account page" });
      const url = new URL(page);
      url.searchParams.set("action", "org.matrix.device_delete");
      url.searchParams.set("device_id", device);
      return { kind: "AccountPage", url: url.href };
    },
    async signOutDevice(device: string, password?: string): Promise<void> {
      try {
        await homeserver.deleteDevices([device]);
      } catch (error) {
        const approval = approvalOf(error);
        if (approval?.kind !== "Password") throw error;
        await withPassword(userId, password ?? "", approval.session, (auth) =>
          homeserver.deleteDevices([device], auth),
        );
      }
    },
  };
}
