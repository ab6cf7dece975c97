// Moments as the device's own calendar and clock show them, in words.
import { clockText, dateText, type LocalTime, localTime } from "../../src/i18n/dateWords.ts";
import { t } from "../../src/i18n/index.ts";

export const timeHere = (timeMs: number): LocalTime => localTime(timeMs, -new Date(timeMs).getTimezoneOffset());

export const clockHere = (timeMs: number): string => clockText(timeHere(timeMs));

/** With its year unless that is this year. */
export const dateHere = (timeMs: number, nowMs = Date.now()): string => dateText(timeHere(timeMs), timeHere(nowMs));

export const dateTimeHere = (timeMs: number, nowMs = Date.now()): string =>
  t("format.dateTime", { date: dateHere(timeMs, nowMs), time: clockHere(timeMs) });
