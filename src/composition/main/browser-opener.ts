import { Logger } from "../../shared/log.ts";

const logger = new Logger("composition/main/browser-opener");

const BROWSER_SCHEMES: ReadonlySet<string> = new Set(["http:", "https:"]);

/** Opens a web address in the system's browser; gives whether it did. Addresses of other schemes are dropped. */
export async function openInBrowser(url: string, openExternal: (url: string) => Promise<void>): Promise<boolean> {
  const scheme = URL.parse(url)?.protocol;
  if (scheme === undefined || !BROWSER_SCHEMES.has(scheme)) {
    logger.warn("a URL for the browser is dropped, as its scheme is not http or https", scheme ? { scheme } : {});
    return false;
  }
  try {
    await openExternal(url);
    return true;
  } catch (error) {
    logger.error("the system browser could not be opened", { error });
    return false;
  }
}
