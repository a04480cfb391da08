// Days and times in the few characters that the margin has room for.
const DAY = new Intl.DateTimeFormat(undefined, { day: "numeric", month: "short" });
const LONG_DAY = new Intl.DateTimeFormat(undefined, { day: "numeric", month: "long", year: "numeric" });
const WEEKDAY = new Intl.DateTimeFormat(undefined, { weekday: "long", day: "numeric", month: "long" });
const YEAR = new Intl.DateTimeFormat(undefined, { year: "numeric" });

/** "today", "27 Feb", or for earlier years only "2024". */
export function shortDay(ms: number, now = new Date()) {
  const date = new Date(ms);
  if (date.toDateString() === now.toDateString()) return "today";
  return date.getFullYear() === now.getFullYear() ? DAY.format(date) : YEAR.format(date);
}

export const longDay = (ms: number) => LONG_DAY.format(ms);
export const longWeekday = (day: Date) => WEEKDAY.format(day);
