import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { OpeningRequests } from "../../../common/core/opening-requests.ts";
import type { BoxSeed } from "../../../common/core/page-stores.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import { stillIdle } from "../../../common/core/reader-input.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/shell/hosts/report-opening");

const REPORT_COMMAND = "!new-issue ";
const REPORT_FILE_NAME = "Talvero debug information.txt";

/** What the message box of the report's conversation begins with. The reader sends it, or does not. */
function reportSeed(roomId: RoomId, text: string): BoxSeed {
  return { roomId, markdown: REPORT_COMMAND, files: [new File([text], REPORT_FILE_NAME, { type: "text/plain" })] };
}

interface ReportHost {
  readonly diagnostics: Pick<PageBridge, "debugInformation">;
  readonly core: Pick<Core, "openReportConversation">;
  readonly seeds: OpeningRequests<BoxSeed>;
  readonly opener: Pick<RoomOpener, "later">;
  readonly closeSettings: () => void;
}

/**
 * Opens the conversation that takes problem reports, with the debug information in its message box. A reader who has
 * gone on in the settings meanwhile finds it under them. Never fails.
 */
export async function openReport(host: ReportHost, toast: ShowToast): Promise<void> {
  const { diagnostics, core, seeds, opener, closeSettings } = host;
  const [land, isStillIdle] = [opener.later({ address: "Talvero Feedback" }), stillIdle()];
  let roomId: RoomId;
  try {
    const text = await diagnostics.debugInformation();
    roomId = await core.openReportConversation();
    seeds.ask(reportSeed(roomId, text));
  } catch (error) {
    logger.warn("the report conversation could not be opened", { error });
    const text = `The conversation with Talvero Feedback could not be opened: ${reasonOf(error)}.`;
    toast({ kind: "Failure", text });
    void land(undefined);
    return;
  }
  const open = land({ roomId, isSpace: false });
  if (isStillIdle()) closeSettings();
  if (await open) return;
  logger.warn("the report conversation is in no channel list yet", { roomId });
}
