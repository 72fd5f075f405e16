import { downloadLineOf, ELLIPSIS } from "../../../common/controls/progress-lines.ts";
import type { UpdateState } from "../../../shared/bridge/payloads.ts";

/** What the Updates section shows of a state. */
interface UpdatesModel {
  readonly version: string;
  readonly kind: string;
  readonly switchEnabled: boolean;
  readonly checkEnabled: boolean;
  readonly restartShown: boolean;
  readonly restartEnabled: boolean;
  readonly status: string | undefined;
}

const KIND_LINES: Readonly<Record<UpdateState["copy"], string>> = {
  Installed: "Installed",
  OutsideApplications: "Not in Applications",
  Development: "A development build: it does not update itself.",
};

const CHECK_LINES: Readonly<Record<NonNullable<UpdateState["lastCheck"]>, string>> = {
  UpToDate: "Talvero is up to date.",
  Failed: "The update feed could not be reached.",
  Outdated: "The update feed is out of date.",
  OutsideApplications: "Talvero cannot install updates outside the Applications folder.",
};

const OUTDATED_NOTICE =
  "Talvero has had no valid news of updates for over two weeks. Look where you got it whether there is a newer version.";

const OUTSIDE_APPLICATIONS_NOTICE =
  "Talvero is not in your Applications folder, so it cannot update itself. Quit Talvero, drag it into Applications and open it from there.";

/** Whether the reader can restart into a waiting version: the offer is there, and it can be taken now. */
export function restartOfferOf({ copy, waitingVersion, activity }: UpdateState) {
  return { shown: copy === "Installed" && waitingVersion !== undefined, enabled: activity === "Idle" };
}

/** Says where the updates stand; `automatic` is the reader's switch, absent until it is read. */
function statusOf(state: UpdateState, automatic: boolean | undefined): string | undefined {
  const { activity, percent = 0, waitingVersion, lastCheck } = state;
  if (activity === "Downloading") return downloadLineOf(percent);
  if (activity === "Checking") return `Looking for updates${ELLIPSIS}`;
  if (waitingVersion !== undefined && automatic === false)
    return `Talvero ${waitingVersion} is ready. Restart to update to install it.`;
  if (waitingVersion !== undefined) return installsOnClose(waitingVersion);
  return lastCheck && CHECK_LINES[lastCheck];
}

export function updatesSectionOf(state: UpdateState, automatic: boolean | undefined): UpdatesModel {
  const { copy, version, activity } = state;
  const restart = restartOfferOf(state);
  return {
    version: `Talvero ${version}`,
    kind: KIND_LINES[copy],
    switchEnabled: copy === "Installed" && automatic !== undefined,
    checkEnabled: copy !== "Development" && activity === "Idle",
    restartShown: restart.shown,
    restartEnabled: restart.enabled,
    status: copy === "Development" ? undefined : statusOf(state, automatic),
  };
}

/** What keeps the copy from staying up to date, if the reader has to see to it. */
export function noticeOf(state: UpdateState | undefined): string | undefined {
  if (state?.copy === "OutsideApplications") return OUTSIDE_APPLICATIONS_NOTICE;
  return state?.lastCheck === "Outdated" ? OUTDATED_NOTICE : undefined;
}

/** What to tell of a waiting version, once for each version and only when the reader's switch is known. */
export function announcementOf(
  waitingVersion: string | undefined,
  automatic: boolean | undefined,
  announced: ReadonlySet<string>,
): { readonly version: string; readonly text: string } | undefined {
  if (waitingVersion === undefined || automatic === undefined || announced.has(waitingVersion)) return undefined;
  const text = automatic
    ? installsOnClose(waitingVersion)
    : `Talvero ${waitingVersion} is ready. Restart to update installs it.`;
  return { version: waitingVersion, text };
}

const installsOnClose = (version: string): string => `Talvero ${version} is ready. It installs when you close Talvero.`;
