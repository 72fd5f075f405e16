import { readableSize } from "../readable-size.ts";

/** Why a file can't go to the homeserver, in words that follow its name. */
export function tooLargeText({ size, limit }: { readonly size: number; readonly limit: number }): string {
  return `the file is ${readableSize(size)} and the server takes at most ${readableSize(limit)}`;
}
