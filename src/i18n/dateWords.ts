// Dates, clock times, ages and lengths of time in the shown language, from its own table of names.
import { t, wordsOf } from "./index.ts";

const DAY_MS = 86_400_000;
const WEEKDAYS = ["sun", "mon", "tue", "wed", "thu", "fri", "sat"];
const MONTHS = ["jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"];

/** A moment as a calendar and a clock show it somewhere. */
export interface LocalTime {
  readonly year: number;
  /** 0 for January. */
  readonly month: number;
  readonly day: number;
  /** 0 for Sunday. */
  readonly weekday: number;
  readonly hours: number;
  readonly minutes: number;
  /** Days since 1 January 1970, for counting the nights between two moments. */
  readonly dayNumber: number;
}

/** The local time of a moment where clocks are that many minutes ahead of UTC. */
export function localTime(timeMs: number, aheadOfUtcMin: number): LocalTime {
  const shifted = timeMs + aheadOfUtcMin * 60_000;
  const date = new Date(shifted);
  return {
    year: date.getUTCFullYear(),
    month: date.getUTCMonth(),
    day: date.getUTCDate(),
    weekday: date.getUTCDay(),
    hours: date.getUTCHours(),
    minutes: date.getUTCMinutes(),
    dayNumber: Math.floor(shifted / DAY_MS),
  };
}

export const monthName = ({ month }: LocalTime): string => wordsOf(`format.${MONTHS[month]}`);
export const weekdayName = ({ weekday }: LocalTime): string => wordsOf(`format.${WEEKDAYS[weekday]}`);

/** "07:05" */
export const clockText = ({ hours, minutes }: LocalTime): string =>
  `${String(hours).padStart(2, "0")}:${String(minutes).padStart(2, "0")}`;

export const monthYear = (at: LocalTime): string => t("format.monthYear", { month: monthName(at), year: at.year });

/** A day, with its year unless that is this year. */
export function dateText(at: LocalTime, now: LocalTime): string {
  const { day, year } = at;
  const month = monthName(at);
  return year === now.year ? t("format.dayMonth", { day, month }) : t("format.date", { day, month, year });
}

/** A day with its weekday, and its year unless that is this year. */
export function weekdayDateText(at: LocalTime, now: LocalTime): string {
  const { day, year } = at;
  const [weekday, month] = [weekdayName(at), monthName(at)];
  return year === now.year
    ? t("format.weekdayDate", { weekday, day, month })
    : t("format.weekdayDateYear", { weekday, day, month, year });
}

/** A stretch of days: "3–9 Jun", "28 May – 3 Jun". */
export function dayRange(from: LocalTime, to: LocalTime, now: LocalTime): string {
  const last = dateText(to, now);
  if (from.dayNumber === to.dayNumber) return last;
  const oneMonth = from.year === to.year && from.month === to.month;
  if (oneMonth) return t("format.dayRange", { from: from.day, to: last });
  const first =
    from.year === to.year ? t("format.dayMonth", { day: from.day, month: monthName(from) }) : dateText(from, now);
  return t("format.range", { from: first, to: last });
}

/** A stretch of months; one that is still going on has no end. */
export function monthRange(from: LocalTime, to: LocalTime | null): string {
  if (to === null) return t("format.monthsToNow", { from: monthYear(from) });
  if (from.year !== to.year) return t("format.range", { from: monthYear(from), to: monthYear(to) });
  if (from.month === to.month) return monthYear(from);
  return t("format.range", { from: monthName(from), to: monthYear(to) });
}

/** A clock time as said today: alone, "tomorrow 06:20", "Sat 06:20", or with its date. */
export function clockFromNow(at: LocalTime, now: LocalTime): string {
  const time = clockText(at);
  const days = at.dayNumber - now.dayNumber;
  if (days === 0) return time;
  if (days === 1) return t("format.tomorrowTime", { time });
  if (days >= 2 && days <= 6) return t("format.weekdayTime", { weekday: weekdayName(at), time });
  return t("format.dateTime", { date: dateText(at, now), time });
}

const hoursText = (h: number, min: number) =>
  min === 0 ? t("format.hours", { n: h }) : t("format.hoursMin", { h, min });
const daysText = (d: number, h: number) => (h === 0 ? t("format.days", { n: d }) : t("format.daysHours", { d, h }));

/** How far off a moment is, roughly: "in 2 h 10 min", "3 d ago". */
export function offsetText(offsetMin: number): string {
  const minutes = Math.round(Math.abs(offsetMin));
  if (minutes < 1) return t("format.now");
  const time = roughly(minutes);
  return offsetMin > 0 ? t("format.inTime", { time }) : t("format.ago", { time });
}

function roughly(minutes: number): string {
  if (minutes < 60) return t("format.min", { n: minutes });
  if (minutes < 1440) {
    const tens = Math.floor(minutes / 60) * 6 + Math.round((minutes % 60) / 10);
    return hoursText(Math.floor(tens / 6), (tens % 6) * 10);
  }
  const hours = Math.round(minutes / 60);
  return daysText(Math.floor(hours / 24), hours % 24);
}

/** A length of time: "45 s", "12 min", "3 h 5 min", "2 d 4 h". */
export function durationText(durationS: number): string {
  const seconds = Math.max(0, Math.round(durationS));
  if (seconds < 60) return t("format.sec", { n: seconds });
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return t("format.min", { n: minutes });
  if (minutes < 1440) return hoursText(Math.floor(minutes / 60), minutes % 60);
  const hours = Math.round(minutes / 60);
  return daysText(Math.floor(hours / 24), hours % 24);
}
