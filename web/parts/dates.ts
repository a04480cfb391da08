// Days and times in the few characters that the margin has room for.
const DAY = new Intl.DateTimeFormat(undefined, { day: "numeric", month: "short" });
const LONG_DAY = new Intl.DateTimeFormat(undefined, { day: "numeric", month: "long" });
const OLD_DAY = new Intl.DateTimeFormat(undefined, { day: "numeric", month: "long", year: "numeric" });
const NAMED_DAY = new Intl.DateTimeFormat(undefined, { weekday: "long" });
const WEEKDAY = new Intl.DateTimeFormat(undefined, { weekday: "long", day: "numeric", month: "long" });
const YEAR = new Intl.DateTimeFormat(undefined, { year: "numeric" });

/** "today", "27 Feb", or for earlier years only "2024". */
export function shortDay(ms: number, now = new Date()) {
  const date = new Date(ms);
  if (date.toDateString() === now.toDateString()) return "today";
  return date.getFullYear() === now.getFullYear() ? DAY.format(date) : YEAR.format(date);
}

/** "today", "Monday", "3 February", or for other years "3 February 2024". */
export function longDay(ms: number, now = new Date()) {
  const date = new Date(ms);
  if (date.toDateString() === now.toDateString()) return "today";
  const daysAgo = (now.getTime() - ms) / 86_400_000;
  if (daysAgo > 0 && daysAgo < 6) return NAMED_DAY.format(date);
  return (date.getFullYear() === now.getFullYear() ? LONG_DAY : OLD_DAY).format(date);
}

export const longWeekday = (day: Date) => WEEKDAY.format(day);
