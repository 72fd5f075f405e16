/*
 * Lists the account's devices and starts the tasks that a reader can do with one. The list comes
 * from a store that is read on mount and again whenever the window gets focus. Renaming opens a
 * dialog at once, while signing out first asks the store for a route, which leads either to a
 * password dialog or to a page in the browser. At most one task is in hand at a time, and it
 * decides which dialog is drawn.
 */
import { useEffect, useState } from "react";
import { GrowingRows } from "../../../common/controls/growing-rows.tsx";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { DeviceListStore } from "../../../common/core/encryption/device-list-store.ts";
import { stillIdle } from "../../../common/core/reader-input.ts";
import type { System } from "../../../common/core/system.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { OwnDevice } from "../../../shared/core-port/encryption.ts";
import { Logger } from "../../../shared/log.ts";
import { ACCOUNT_PAGE_FAILED } from "../../encryption/reset-problems.ts";
import { DEVICES_SECTION_WORDS } from "../navigation/section-words.ts";
import { ProblemLine } from "../rows/problem-line.tsx";
import { RowHeading } from "../rows/row-heading.tsx";
import { DeviceRow } from "./device-row.tsx";
import { devicesInOrder, deviceTitle } from "./device-words.ts";
import styles from "./devices-section.module.css";
import { RenameDeviceDialog } from "./rename-device-dialog.tsx";
import { SignOutDeviceDialog } from "./sign-out-device-dialog.tsx";

const logger = new Logger("features/settings/devices/devices-section");

interface DevicesSectionProps {
  readonly devices: DeviceListStore;
  readonly system: Pick<System, "openInBrowser">;
  readonly clock: () => number;
}

/** Every device that is signed in to the reader's account. */
export function DevicesSection({ devices, system, clock }: DevicesSectionProps) {
  const state = useStore(devices);
  const { inHand, rename, signOut, close } = useDeviceTasks(devices, system);
  useEffect(() => {
    // One function value serves both adding and removing the listener, as removal works only with
    // the same reference.
    const read = (): void => void devices.read();
    read();
    // The reader may come back from their account page.
    window.addEventListener("focus", read);
    return () => window.removeEventListener("focus", read);
  }, [devices]);
  // Whichever state carries a list has it shown, so rows stay in place during a new read. The
  // loading line appears only while there is no list to show.
  const known = "devices" in state ? state.devices : undefined;
  // Taken once per render, so all rows measure their last-seen times from the same moment.
  const nowMs = clock();
  return (
    <>
      <p className={styles.lead}>
        Here are all the devices that are signed in to your account. Sign out any you do not recognise.
      </p>
      <RowHeading row={DEVICES_SECTION_WORDS.rows.devices} />
      <div role="status">{state.kind === "Reading" && !known && <p data-unread="">Loading your devices...</p>}</div>
      <ProblemLine
        text={state.kind === "Failed" ? "Your devices could not be loaded. The log holds the details." : undefined}
      />
      {known && (
        <ul aria-label="Devices" className={styles.list}>
          <GrowingRows rows={devicesInOrder(known)}>
            {(device) => (
              <DeviceRow
                key={device.id}
                device={device}
                nowMs={nowMs}
                onRename={() => rename(device)}
                onSignOut={() => void signOut(device)}
              />
            )}
          </GrowingRows>
        </ul>
      )}
      {inHand?.task === "Rename" && <RenameDeviceDialog device={inHand.device} devices={devices} onClose={close} />}
      {inHand?.task === "SignOut" && <SignOutDeviceDialog device={inHand.device} devices={devices} onClose={close} />}
    </>
  );
}

/** A device that the reader is naming or signing out, in a dialogue of its own. */
interface DeviceInHand {
  readonly task: "Rename" | "SignOut";
  readonly device: OwnDevice;
}

/** What the reader does with a device. A sign-out that has to be asked about comes up only if they wait for it. */
function useDeviceTasks(devices: DeviceListStore, system: Pick<System, "openInBrowser">) {
  const toast = useToast();
  // Task and device sit in one value, so a dialog can't be open without its device, nor two
  // dialogs at once.
  const [inHand, setInHand] = useState<DeviceInHand>();
  /** With the password here, or on the reader's account page: as the homeserver wants it. */
  const signOut = async (device: OwnDevice): Promise<void> => {
    // Must be taken before the wait for the route, so that what the reader does during the wait
    // counts.
    const isStillIdle = stillIdle();
    try {
      const route = await devices.signOutRoute(device.id);
      // A reader who has gone on to something else gets neither a dialog nor a browser page. They
      // must press the button again.
      if (!isStillIdle()) return;
      // The sign-out itself has not happened yet: the dialog does it once the password is given.
      // The other route has a URL, and the browser page takes over from there.
      if (route.kind === "Password") {
        setInHand({ task: "SignOut", device });
        return;
      }
      const text = `Sign out of ${deviceTitle(device)} in your browser. The list updates when you come back.`;
      // The toast with instructions comes only after the page has opened. An answer of false gives
      // the failure toast here; a rejection goes to the catch below.
      if (await system.openInBrowser(route.url)) toast({ kind: "Result", text });
      else toast({ kind: "Failure", text: ACCOUNT_PAGE_FAILED });
    } catch (error) {
      logger.warn("the device's sign-out could not start", { error });
      toast({ kind: "Failure", text: "The device could not be signed out." });
    }
  };
  return {
    inHand,
    rename: (device: OwnDevice): void => setInHand({ task: "Rename", device }),
    signOut,
    // Clearing the value unmounts whichever dialog is open.
    close: () => setInHand(undefined),
  };
}
