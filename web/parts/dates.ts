// Days and times in the few characters that the margin has room for. They speak the language of the page.
export const LANGUAGE = navigator.language.startsWith("en") ? navigator.language : "en-GB";

const format = (options: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(LANGUAGE, options);
const DAY = format({ day: "numeric", month: "short" });
const LONG_DAY = format({ day: "numeric", month: "long" });
const OLD_DAY = format({ day: "numeric", month: "long", year: "numeric" });
const NAMED_DAY = format({ weekday: "long" });
const WEEKDAY = format({ weekday: "long", day: "numeric", month: "long" });
const YEAR = format({ year: "numeric" });

function isDaysAgo(days: number, date: Date, now: Date) {
  const then = new Date(now);
  then.setDate(now.getDate() - days);
  return date.toDateString() === then.toDateString();
}

/** "today", "27 Feb", or for what is older than a year only "2024". */
export function shortDay(ms: number, now = new Date()) {
  const date = new Date(ms);
  if (isDaysAgo(0, date, now)) return "today";
  const isOfLastYear = now.getTime() - ms < 350 * 86_400_000;
  return (isOfLastYear ? DAY : YEAR).format(date);
}

/** "today", "yesterday", "Monday", "3 February", or for other years "3 February 2024". */
export function longDay(ms: number, now = new Date()) {
  const date = new Date(ms);
  if (isDaysAgo(0, date, now)) return "today";
  if (isDaysAgo(1, date, now)) return "yesterday";
  const daysAgo = (now.getTime() - ms) / 86_400_000;
  if (daysAgo > 0 && daysAgo < 6) return NAMED_DAY.format(date);
  return (date.getFullYear() === now.getFullYear() ? LONG_DAY : OLD_DAY).format(date);
}

export const longWeekday = (day: Date) => WEEKDAY.format(day);
