/** The English month names, January first. */
const MONTHS = [
  "January",
  "February",
  "March",
  "April",
  "May",
  "June",
  "July",
  "August",
  "September",
  "October",
  "November",
  "December",
] as const;

/** The day of something that was sent, seen from now. A time on a later day than today (a wrong clock) is "Earlier". */
type SentDay = "Today" | "Yesterday" | "Earlier";

/** The day of something that is yet to come, seen from now. */
type ComingDay = "Today" | "Tomorrow" | "Later";

/** A number in decimal, with a leading zero when it has one digit. */
function twoDigits(value: number): string {
  return String(value).padStart(2, "0");
}

/** Whether two times fall on the same calendar day of the reader. */
function sameDay(a: number, b: number): boolean {
  const first = new Date(a);
  const second = new Date(b);
  return (
    first.getFullYear() === second.getFullYear() &&
    first.getMonth() === second.getMonth() &&
    first.getDate() === second.getDate()
  );
}

/** The time of day on the 24-hour clock, as in 09:05. */
export function gutterTime(time: number): string {
  const date = new Date(time);
  return `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
}

/** The date in figures, as in 05.03.2026. */
export function dateText(time: number): string {
  const date = new Date(time);
  return `${twoDigits(date.getDate())}.${twoDigits(date.getMonth() + 1)}.${date.getFullYear()}`;
}

/** The date in figures and the time of day, as in 05.03.2026 09:05. */
export function fullTime(time: number): string {
  return `${dateText(time)} ${gutterTime(time)}`;
}

function sentDayOf(sent: number, now: number): SentDay {
  if (sameDay(sent, now)) return "Today";
  return sameDay(sent, daysFrom(now, -1)) ? "Yesterday" : "Earlier";
}

/** When a message was sent, formatted as its header says it: Today at 14:05, Yesterday at 23:10, 05.03.2026 09:05. */
export function headerTime(sent: number, now: number): string {
  switch (sentDayOf(sent, now)) {
    case "Today":
      return `Today at ${gutterTime(sent)}`;
    case "Yesterday":
      return `Yesterday at ${gutterTime(sent)}`;
    case "Earlier":
      return fullTime(sent);
  }
}

/** A time as it continues the word "since": 14:05, yesterday at 23:10, 05.03.2026 09:05. */
export function sinceTime(sent: number, now: number): string {
  switch (sentDayOf(sent, now)) {
    case "Today":
      return gutterTime(sent);
    case "Yesterday":
      return `yesterday at ${gutterTime(sent)}`;
    case "Earlier":
      return fullTime(sent);
  }
}

export function comingDayOf(coming: number, now: number): ComingDay {
  if (sameDay(coming, now)) return "Today";
  return sameDay(coming, daysFrom(now, 1)) ? "Tomorrow" : "Later";
}

/** The date in words, as in 5 March 2026. */
export function dayText(time: number): string {
  return dayWith(time, monthOf(time));
}

/** The date in words with a short month, as in 5 Mar 2026. */
export function shortDayText(time: number): string {
  return dayWith(time, monthOf(time).slice(0, 3));
}

function monthOf(time: number): string {
  return MONTHS[new Date(time).getMonth()] ?? "";
}

function dayWith(time: number, month: string): string {
  const date = new Date(time);
  return `${date.getDate()} ${month} ${date.getFullYear()}`;
}

/** The start of the calendar day that lies some days from another; counted on the calendar, so a day of 23 hours is one too. */
function daysFrom(time: number, days: number): number {
  const date = new Date(time);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days).getTime();
}
