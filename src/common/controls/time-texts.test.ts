/*
 * Pins the wording of past and coming times, which goes by the reader's calendar day and not by
 * the hours between. The times are built in local time, which the tested functions read too.
 */
import { describe, expect, test } from "vitest";
import { comingDayOf, dateText, dayText, fullTime, headerTime, shortDayText, sinceTime } from "./time-texts.ts";

/**
 * Months count from 1 here, as in the expected texts; `Date` counts them from 0.
 */
const at = (year: number, month: number, day: number, hours = 0, minutes = 0) =>
  new Date(year, month - 1, day, hours, minutes).getTime();

describe("the time of a sent message", () => {
  // 00:01 on 4 March is 47 h 58 min before its now and still yesterday; 23:59 on 3 March is only
  // 24 h 1 min before its now, yet gets the full date.
  test.each([
    ["earlier today", at(2026, 3, 5, 0, 0), at(2026, 3, 5, 23, 59), "Today at 00:00", "00:00"],
    ["a minute before midnight", at(2026, 3, 4, 23, 59), at(2026, 3, 5), "Yesterday at 23:59", "yesterday at 23:59"],
    ["almost 48 hours ago", at(2026, 3, 4, 0, 1), at(2026, 3, 5, 23, 59), "Yesterday at 00:01", "yesterday at 00:01"],
    ["24 hours and 2 days back", at(2026, 3, 3, 23, 59), at(2026, 3, 5), "03.03.2026 23:59", "03.03.2026 23:59"],
    ["over a year's end", at(2025, 12, 31, 12), at(2026, 1, 1, 9), "Yesterday at 12:00", "yesterday at 12:00"],
    ["over a leap day", at(2028, 2, 29, 9, 5), at(2028, 3, 1), "Yesterday at 09:05", "yesterday at 09:05"],
    ["tomorrow, by a wrong clock", at(2026, 3, 6, 9), at(2026, 3, 5), "06.03.2026 09:00", "06.03.2026 09:00"],
  ])("%s", (_, sent, now, header, since) => {
    expect(headerTime(sent, now)).toBe(header);
    expect(sinceTime(sent, now)).toBe(since);
  });
});

// What is neither today nor tomorrow is "Later", even 4 March, which has already passed on 5
// March.
test.each([
  [at(2026, 3, 5, 8), "Today"],
  [at(2026, 3, 6, 23, 59), "Tomorrow"],
  [at(2026, 3, 7), "Later"],
  [at(2026, 3, 4, 23), "Later"],
])("a coming time is named by its calendar day", (coming, day) => {
  expect(comingDayOf(coming, at(2026, 3, 5, 9))).toBe(day);
});

test("dates in figures are padded, dates in words are not", () => {
  const time = at(2026, 9, 5, 9, 5);
  expect([dateText(time), fullTime(time), dayText(time), shortDayText(time)]).toEqual([
    "05.09.2026",
    "05.09.2026 09:05",
    "5 September 2026",
    "5 Sep 2026",
  ]);
});
