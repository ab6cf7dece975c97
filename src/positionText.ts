// A position in words, in degrees and minutes to two metres.
import type { LatLon } from "./geo.ts";
import { fixed } from "./i18n/index.ts";

function angleText(degrees: number, positive: string, negative: string): string {
  const thousandths = Math.round(Math.abs(degrees) * 60_000);
  const minutes = fixed((thousandths % 60_000) / 1000, 3).padStart(6, "0");
  return `${Math.floor(thousandths / 60_000)}° ${minutes}′ ${degrees < 0 ? negative : positive}`;
}

/** Latitude and longitude, for whoever breaks the line between them. */
export const positionTexts = ({ lat, lon }: LatLon): readonly [lat: string, lon: string] => [
  angleText(lat, "N", "S"),
  angleText(lon, "E", "W"),
];
