import { LANGUAGE } from "./dates";

const NUMBER = new Intl.NumberFormat(LANGUAGE);
const GIGABYTES = new Intl.NumberFormat(LANGUAGE, { minimumFractionDigits: 1, maximumFractionDigits: 1 });

/** "1.9 GB", "640 MB"; the unit is tied to its number. */
export function size(bytes: number) {
  const megabytes = bytes / 1_000_000;
  return megabytes < 1000 ? `${Math.ceil(megabytes)}\u00a0MB` : `${GIGABYTES.format(megabytes / 1000)}\u00a0GB`;
}

export const number = (count: number) => NUMBER.format(count);
