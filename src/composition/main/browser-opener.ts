import { Logger } from "../../shared/log.ts";

const logger = new Logger("composition/main/browser-opener");

const BROWSER_SCHEMES: ReadonlySet<string> = new Set(["http:", "https:"]);

/** Opens a web address in the system's browser; gives whether it did. Addresses of other schemes are dropped. */
export async function openInBrowser(url: string, openExternal: (url: string) => Promise<void>): Promise<boolean> {
  const address = URL.parse(url);
  if (address === null || !BROWSER_SCHEMES.has(address.protocol)) {
    const scheme = address?.protocol;
    logger.warn("a URL for the browser is dropped, as its scheme is not http or https", scheme ? { scheme } : {});
    return false;
  }
  try {
    // The address as it was read, so that nothing else of the text reaches another program.
    await openExternal(address.href);
    return true;
  } catch (error) {
    logger.error("the system browser could not be opened", { error });
    return false;
  }
}
