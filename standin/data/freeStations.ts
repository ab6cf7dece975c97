// The tide stations that may be given away: those in the public domain.
import { type Station, stations } from "@neaps/tide-database";

export const isFree = ({ kind, license }: Station): boolean => kind === "tide" && license.type === "public domain";

export const freeStations: readonly Station[] = stations.filter(isFree);

/** What the product calls a station. */
export const stationId = (id: string): string => id.replace(/^noaa\//, "");
