// How a track is called, and what stands under its name.
import { clockText, dayRange, durationText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { type ListedTrack, trackEnd } from "../../../src/track/tripRecord.ts";
import { fmtRange } from "../../../src/units.ts";
import { timeHere } from "../../model/timeHere.ts";

/** As the user called it; "" for most. */
export const trackName = ({ name = "" }: Pick<ListedTrack, "name">): string => name;

/** "3 Jun 09:40", or the days that it took. */
export function trackWhen(track: Pick<ListedTrack, "start" | "end" | "remote">, now = Date.now()): string {
  const [from, to] = [timeHere(track.start), timeHere(trackEnd(track, now))];
  const days = dayRange(from, to, timeHere(now));
  return from.dayNumber === to.dayNumber ? t("format.dateTime", { date: days, time: clockText(from) }) : days;
}

export const trackTitle = (track: ListedTrack): string => trackName(track) || trackWhen(track);

export interface TrackFacts {
  readonly metres: number | undefined;
  readonly boat: string | null;
}

/** When it was unless that is its title, how far it went and how long it took, and with which boat. */
export function trackLine(track: ListedTrack, { metres, boat }: TrackFacts, now = Date.now()): string {
  const { start, end, remote } = track;
  const isOpen = end === null || remote?.open === true;
  return [
    trackName(track) === "" ? null : trackWhen(track, now),
    metres === undefined ? null : fmtRange(metres),
    durationText((trackEnd(track, now) - start) / 1000),
    boat,
    remote ? t("tracks.otherDevice") : null,
    isOpen ? t("tracks.recording") : null,
  ]
    .filter((part) => part !== null && part !== "")
    .join(" · ");
}
