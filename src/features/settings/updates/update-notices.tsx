import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";

interface UpdatesProps {
  readonly updates: PageBridge;
}

interface UpdateAnnouncerProps extends UpdatesProps {
  /** Whether updates install by themselves; none until the setting is read. */
  readonly automatic: boolean | undefined;
}

/** Stands in for the band's button that restarts into a waiting version. */
export function UpdateButton(_: UpdatesProps) {
  return null;
}

/** Stands in for the toast that tells of a waiting version. */
export function UpdateAnnouncer(_: UpdateAnnouncerProps) {
  return null;
}

/** Stands in for the notice that Talvero can't update itself from where it lies. */
export function OutsideApplicationsNotice(_: UpdatesProps) {
  return null;
}
