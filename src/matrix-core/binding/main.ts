import { core } from "./module.ts";

/** What the built module exports, by the names of `CoreModule`. */
export const {
  testSecrets,
  open,
  version,
  pruneLogs,
  accentFamily,
  saturatedColours,
  colourThemeTints,
  lookMarks,
  defaultLookSettings,
} = core;
