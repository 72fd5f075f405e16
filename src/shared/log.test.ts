/*
 * Checks the text of a log line and the way records reach a sink. The log module keeps its sink
 * and its waiting records in module variables, so the tests reach it through `log`, which is
 * loaded afresh before each one. The tests of sinks therefore begin with none set and nothing
 * waiting.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { CoreError } from "./core-error.ts";

/**
 * Months count from 0, so 2 is March. The parts are local time, as in the line, which makes the
 * expected text the same in every time zone.
 */
const time = new Date(2026, 2, 5, 9, 4, 3, 7).getTime();

/**
 * Six calls: the one inside Node is dropped, and of the other five the last falls to the limit of
 * four. Their folders have blanks, brackets or backslashes, and one call has no function name, yet
 * only file names may remain.
 */
const STACK = `Error: m
    at readFile (node:fs:440:1)
    at async Store.read (file:///home/kim lee/(old)/core.mjs:12:3)
    at http://app/own file.js:4:5
    at a (C:\\Users\\kim\\b.js:1:1)
    at c (/d.js:1:1)
    at e (/f.js:1:1)`;

/** Each test has an instance of the module of its own, as a process has. */
let log: typeof import("./log.ts");
beforeEach(async () => {
  vi.resetModules();
  log = await import("./log.ts");
});

test("a line names the local time, the level, the module, what happened and the details in their order", () => {
  const loop: Record<string, unknown> = {};
  loop.self = loop;
  const fields = {
    message: "port b=1",
    error: Object.assign(new Error("m"), { stack: STACK }),
    core: new CoreError({ kind: "Store", message: "disk full" }),
    loop,
    gone: undefined,
    none: null,
    huge: 12n,
    // The function is only named by its type; were it called, its result would break the line in
    // two.
    call: () => "two\nlines",
    list: [1, { a: true }],
  };
  const record = {
    time,
    level: "error",
    category: "composition/core-host/main",
    message: "it failed",
    fields,
  } as const;
  expect(log.formatLogLine(record)).toBe(
    "2026-03-05 09:04:03.007 [ERR] composition/core-host/main it failed message=port b=1 error=Error: m " +
      "[async Store.read (core.mjs:12:3) < own file.js:4:5 < a (b.js:1:1) < c (d.js:1:1)] " +
      'core=CoreError(Store): disk full loop=(no JSON form) gone=undefined none=null huge=12 call=(function) list=[1,{"a":true}]',
  );
  expect(log.formatLogLine({ ...record, level: "trace", fields: {} })).toMatch(/ \[VRB\] .* it failed$/);
});

test("records wait for the first sink, the newest thousand of them", () => {
  const logger = new log.Logger("a/module");
  // One record more than can wait: the 1001st pushes out the first, so the sink begins with "2".
  for (let count = 1; count <= 1001; count += 1) logger.info(String(count));
  const messages: string[] = [];
  log.startLog((record) => messages.push(record.message));
  expect(messages).toHaveLength(1000);
  expect([messages[0], messages.at(-1)]).toEqual(["2", "1001"]);
  logger.info("at once");
  expect(messages.at(-1)).toBe("at once");
});

test("only the sink in force can be unset, and records then wait again", () => {
  const logger = new log.Logger("a/module");
  const [first, second, third]: string[][] = [[], [], []];
  const unsetFirst = log.startLog((record) => first?.push(record.message));
  const unsetSecond = log.startLog((record) => second?.push(record.message));
  // The second sink has taken over by now, so this must change nothing, and "kept" still reaches
  // the second.
  unsetFirst();
  logger.warn("kept");
  unsetSecond();
  logger.warn("early");
  log.startLog((record) => third?.push(record.message));
  expect([first, second, third]).toEqual([[], ["kept"], ["early"]]);
});
