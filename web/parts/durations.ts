// Times of the day and how long something took, tied with no-break spaces.
import { LANGUAGE, shortDay } from "./dates";

const TIME = new Intl.DateTimeFormat(LANGUAGE, { hour: "2-digit", minute: "2-digit", hourCycle: "h23" });

export const timeOfDay = (ms: number) => TIME.format(ms);

/** "14:10" for today, and the day for what is older. */
export const shortTime = (ms: number) => (shortDay(ms) === "today" ? timeOfDay(ms) : shortDay(ms));

/** "41 min", "1 h 05", "< 1 min" */
export function duration(seconds: number) {
  const minutes = Math.round(seconds / 60);
  if (minutes < 1) return "<\u00a01\u00a0min";
  if (minutes < 60) return `${minutes}\u00a0min`;
  return `${Math.floor(minutes / 60)}\u00a0h\u00a0${String(minutes % 60).padStart(2, "0")}`;
}

export const minuteOfDay = (ms: number) => {
  const date = new Date(ms);
  return date.getHours() * 60 + date.getMinutes() + date.getSeconds() / 60;
};
