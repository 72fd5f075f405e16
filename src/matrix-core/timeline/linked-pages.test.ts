/*
 * Counts how often linkedPages asks a homeserver that fails in one of three ways.
 */
import { expect, test } from "vitest";
import { answering } from "../../testing/answering.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { linkedPages } from "./linked-pages.ts";

test.each([
  { kind: "Network", times: 4, since: "the homeserver may answer the next time" },
  { kind: "OtherServer", times: 2, since: "the page's own server doesn't answer" },
  { kind: "NotOffered", times: 1, since: "the homeserver looks at no pages" },
] as const)("for two links that are shown twice it is asked $times times where $since", async ({ kind, times }) => {
  let asked = 0;
  const pageAbout = linkedPages(
    answering({
      async linkPreview() {
        asked += 1;
        throw new HomeserverError({ kind, message: "no" });
      },
    }),
  );
  // A Network failure is forgotten, so all four calls ask. For OtherServer the empty result is
  // kept per link, which makes two, and NotOffered ends the asking after the first.
  for (const link of ["https://a.test", "https://b.test", "https://a.test", "https://b.test"]) {
    await pageAbout(link, 0).catch(() => undefined);
  }
  expect(asked).toBe(times);
});
