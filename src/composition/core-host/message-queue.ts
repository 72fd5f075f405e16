import type { ChildPort } from "../../desktop-shell/child/child-port.ts";
import type { CoreModule } from "../../matrix-core/interface.ts";
import type { Rejection } from "../../shared/core-error.ts";
import type { FromCoreHost, ToCoreHost } from "../../shared/core-host-messages.ts";
import { Logger } from "../../shared/log.ts";
import { RunningHost } from "./running-host.ts";

const logger = new Logger("composition/core-host/message-queue");

/** What the process gives the queue. */
interface HostProcess {
  readonly toMain: (message: FromCoreHost) => void;
  readonly loadCore: (folder: string) => Promise<CoreModule>;
  /** Writes the log into the day's files of the folder from now on. */
  readonly startLogFiles: (folder: string) => void;
  /** Ends the process once everything logged and sent has left it. */
  readonly exit: (code: number) => Promise<void>;
}

const NOT_STARTED: Rejection = { kind: "Failed", message: "the core host has not started" };

/**
 * Takes the main process's messages one at a time: while the core opens, what came after "start" waits, and nothing
 * after "stop" is taken. A message that fails ends the process.
 */
export function mainProcessMessages(
  process: HostProcess,
): (message: ToCoreHost, ports: readonly ChildPort[]) => Promise<void> {
  const { toMain } = process;
  let host: RunningHost | undefined;
  let ended = false;
  let last = Promise.resolve();

  const receive = async (message: ToCoreHost, [port]: readonly ChildPort[]): Promise<void> => {
    switch (message.type) {
      case "start": {
        process.startLogFiles(message.logFolder);
        const module = await process.loadCore(message.coreFolder);
        host = await RunningHost.start(module, message, demandPort(port), toMain);
        return;
      }
      case "port":
        if (host === undefined) throw new Error("a new port came before the core host started");
        return host.attach(demandPort(port));
      case "saveFile":
        if (host) return host.saveFile(message);
        return toMain({ type: "fileSaved", id: message.id, error: NOT_STARTED });
      case "alertReply":
        if (host) return host.alertReply(message);
        return toMain({ type: "alertReplied", id: message.id, error: NOT_STARTED });
      case "alertRead":
        if (host) return host.alertRead(message);
        return toMain({ type: "alertMarkedRead", id: message.id, marked: false, error: NOT_STARTED });
      case "browserFailed":
        return host?.browserFailed(message.url);
      case "stop":
        ended = true;
        await host?.stop();
        toMain({ type: "stopped" });
        await process.exit(0);
    }
  };

  return (message, ports) => {
    last = last.then(async () => {
      if (ended) return;
      try {
        await receive(message, ports);
      } catch (error) {
        ended = true;
        logger.error("the core host failed", { message: message.type, error });
        await process.exit(1);
      }
    });
    return last;
  };
}

function demandPort(port: ChildPort | undefined): ChildPort {
  if (port === undefined) throw new Error("the message carries no port");
  return port;
}
