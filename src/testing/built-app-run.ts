import { buildIfStale } from "../../scripts/fresh-build.ts";

/** The tests of the whole app run what lies in `dist`. */
export function setup(): void {
  if (!buildIfStale()) throw new Error("the app could not be built");
}
