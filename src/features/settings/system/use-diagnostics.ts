import { type ShowToast, useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useRead } from "../../../common/controls/use-read.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import type { VersionLines } from "../../../shared/bridge/payloads.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/settings/system/use-diagnostics");

export type Diagnostics = Pick<PageBridge, "versionLines" | "logFolder" | "copyDebugInformation" | "openLogFolder">;

async function answerOf<Answer>(ask: () => Promise<Answer>, what: string): Promise<Answer | undefined> {
  try {
    return await ask();
  } catch (error) {
    logger.warn("the settings could not read the app's diagnostics", { what, error });
    return undefined;
  }
}

/** What `ask` gives, read once for a view; none until then, and when it can't be read. */
function useAnswer<Answer>(ask: () => Promise<Answer>, what: string): Answer | undefined {
  const answer = useRead(ask, [what], answerOf<Answer>);
  return answer === "Reading" ? undefined : answer;
}

/** The versions of the app, its core and the system. */
export const useVersionLines = ({ versionLines }: Diagnostics): VersionLines | undefined =>
  useAnswer(versionLines, "versionLines");

/** Where the log files lie. */
export const useLogFolder = ({ logFolder }: Diagnostics): string | undefined => useAnswer(logFolder, "logFolder");

/** Gives whether the system did what was asked of it; a failure is logged. */
async function succeeds(ask: () => Promise<boolean>, failure: string): Promise<boolean> {
  try {
    return await ask();
  } catch (error) {
    logger.warn(failure, { error });
    return false;
  }
}

/** Copies what helps to track a problem down, and says how that went. Never fails. */
async function copyDebugInformation(diagnostics: Diagnostics, toast: ShowToast): Promise<void> {
  const copied = await succeeds(() => diagnostics.copyDebugInformation(), "the debug information could not be copied");
  toast(
    copied
      ? { kind: "Result", text: "Debug information copied to the clipboard." }
      : { kind: "Failure", text: "The clipboard is in use by another program. Try again." },
  );
}

/** Shows the log folder in the system's file manager, or says that it could not. Never fails. */
async function openLogFolder(diagnostics: Diagnostics, toast: ShowToast): Promise<void> {
  if (await succeeds(() => diagnostics.openLogFolder(), "the log folder could not be opened")) return;
  toast({ kind: "Failure", text: "The log folder could not be opened." });
}

interface DiagnosticsActions {
  readonly copy: () => void;
  /** Goes on to the report, if there is one, also when nothing could be copied: it takes the information by itself. */
  readonly copyAndReport: (report: (() => void) | undefined) => void;
  readonly showLogFolder: () => void;
}

export function useDiagnosticsActions(diagnostics: Diagnostics): DiagnosticsActions {
  const toast = useToast();
  return {
    copy: () => void copyDebugInformation(diagnostics, toast),
    copyAndReport: (report) => void copyDebugInformation(diagnostics, toast).then(() => report?.()),
    showLogFolder: () => void openLogFolder(diagnostics, toast),
  };
}
