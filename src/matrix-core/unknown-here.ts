import { CoreError } from "../shared/core-error.ts";

/** The failure of what was asked for something that this device does not know. */
export const unknownHere = (what: "room" | "space" | "conversation" | "message" | "file"): CoreError =>
  new CoreError({ kind: "NotFound", message: `the ${what} is not known here` });
