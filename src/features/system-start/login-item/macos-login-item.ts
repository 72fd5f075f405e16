import { Logger } from "../../../shared/log.ts";
import { isMissing } from "../../../shared/node/is-missing.ts";
import type { EntryFiles } from "./linux-login-item.ts";

const logger = new Logger("features/system-start/login-item/macos-login-item");

const LABEL = "io.talvero.login";

function escaped(text: string): string {
  // No such character may stand in the file, whatever it is written as.
  if (/\p{Cc}/u.test(text)) throw new Error("the program's path holds a control character");
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}

/** A property list that has the system start the program once its reader has logged in. */
const agentText = (program: readonly string[]): string =>
  `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key>
  <string>${LABEL}</string>
  <key>ProgramArguments</key>
  <array>
${program.map((part) => `    <string>${escaped(part)}</string>\n`).join("")}  </array>
  <key>RunAtLoad</key>
  <true/>
</dict>
</plist>
`;

/** The start at login by a file among the reader's own launch agents. One for another copy counts as off. */
export function macosLoginItem(folder: string, program: readonly string[], files: EntryFiles) {
  const agent = `${folder}/${LABEL}.plist`;
  return {
    async isOn(): Promise<boolean> {
      try {
        return (await files.read(agent)) === agentText(program);
      } catch (error) {
        if (!isMissing(error)) logger.warn("the launch agent could not be read", { agent, error });
        return false;
      }
    },
    async set(on: boolean): Promise<"Changed" | "Refused"> {
      try {
        if (on) {
          const text = agentText(program);
          await files.makeFolder(folder);
          await files.write(agent, text);
        } else await files.remove(agent);
        return "Changed";
      } catch (error) {
        logger.warn("the launch agent could not be changed", { agent, on, error });
        return "Refused";
      }
    },
  };
}
