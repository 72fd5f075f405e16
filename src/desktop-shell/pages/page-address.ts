/**
 * The host of the pages. Nobody can register a name below "invalid", so even if the engine ever asked the network for
 * it, no stranger could answer in our place.
 */
export const HOST = "talvero.invalid";

/** The address of an entry's page. Each entry has a host of its own: the engine keeps the zoom by host. */
export const pageAddress = (entry: string): string => `https://${entry}.${HOST}/${entry}/index.html`;

/** An empty page of the same host. */
export const BLANK_PATH = "/blank.html";
export const blankAddress = (entry: string): string => `https://${entry}.${HOST}${BLANK_PATH}`;
