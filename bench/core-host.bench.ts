/*
 * Sends a hundred room lists of a thousand rows through the core host and catches what it posts to
 * the page. It counts the messages, and the rows that are no longer the very objects that the core
 * gave.
 */
import type { RoomSummary } from "../src/shared/core-port/rooms.ts";
import { runSignedIn, turns } from "../src/testing/core-host-run.ts";
import { PageEnd } from "../src/testing/page-end.ts";
import { atMost, type Figure } from "./figure.ts";

const ROWS = 1000;
const CALLBACKS = 100;

/** What the core host does with the core's callbacks on their way to the page. */
export async function run(): Promise<Figure[]> {
  const { core, host } = await runSignedIn();
  const page = new PageEnd();
  const posted: { readonly item?: readonly { readonly values?: readonly unknown[] }[] }[] = [];
  // Keeps each message as it was handed over, without the copy that a real port makes, so that
  // rows can be compared by identity.
  host.attach({ ...page.port, post: (message) => posted.push(message as (typeof posted)[number]) });
  page.follow("roomsByName");
  await turns();

  const rows = Array.from({ length: ROWS }, (_, index) => ({ roomId: `!${index}` }) as RoomSummary);
  for (let count = 0; count < CALLBACKS; count++) {
    core.tells("session", "followRoomList", [{ kind: "Clear" }, { kind: "Append", values: rows }]);
  }
  // Rows of all messages stand in one sequence, so row 1000 is held against the first one again.
  // An equal copy counts as rebuilt.
  const rebuilt = posted
    .flatMap(({ item = [] }) => item.flatMap(({ values = [] }) => values))
    .filter((row, index) => row !== rows[index % ROWS]).length;
  return [
    atMost("port messages for each callback of the core", posted.length / CALLBACKS, 1, "messages"),
    atMost("rows that the core host rebuilds on their way", rebuilt, 0, "rows"),
  ];
}
