import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { APP_TABLES } from "../app/app-database.ts";
import { KEY_TABLES } from "./indexed-db/factory.ts";
import { OWN_TABLES } from "./own-tables.ts";
import { SESSION_TABLES } from "./session-tables.ts";

/** A step without its notes and its layout. */
const printOf = (step: string): string =>
  createHash("sha256").update(step.replace(/--.*/g, "").replace(/\s+/g, " ").trim()).digest("hex").slice(0, 8);

// Files that took a step don't take it again. Whatever changes goes into a new step at the end, and its print in here.
test.each([
  [
    "store.db",
    SESSION_TABLES,
    [
      "3c89c90c",
      "d5556da0",
      "bcaca40c",
      "7624182b",
      "52d48f65",
      "912c13fe",
      "5e6d6141",
      "e8d3afb0",
      "2e61e05c",
      "8367eb10",
      "07adfd50",
    ],
  ],
  ["own.db", OWN_TABLES, ["98cf4d41"]],
  ["crypto.db", KEY_TABLES, ["590e0baf"]],
  ["app.db", APP_TABLES, ["e05bf159"]],
])("the steps that files of %s have taken read as they did then", (_, steps, prints) => {
  expect(steps.map(printOf)).toEqual(prints);
});
