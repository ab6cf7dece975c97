// The stations of tidal currents in a release: real ones about Honolulu, and imagined ones in the area, where the
// currents of real stations run.
import { type Station, stations, stationsById } from "@neaps/tide-database";
import { utf8 } from "../../src/bytes.ts";
import { haversine, type LatLon } from "../../src/geo.ts";
import { round } from "../../src/numbers.ts";
import { CURRENTS_FORMAT, CURRENTS_SCHEMA, CURRENTS_SOURCE } from "../../src/tide/currents/currentStations.ts";
import { stationId } from "./freeStations.ts";
import { tideSource } from "./tideGrid.ts";
import { HONOLULU } from "./tides.ts";
import { hashOf, type TileSource } from "./tileSource.ts";

const WITHIN_M = 300_000;

interface Imagined extends LatLon {
  readonly id: string;
  readonly name: string;
  /** Whose current runs there. */
  readonly like: string;
  readonly floodDir: number;
}

/**
 * Has a name of its own because subordinateRow looks up its place among the harmonic stations.
 */
const GATE = { id: "SAMPLE1", name: "Pell Sound", lat: 46.79, lon: -29.862, like: "noaa/SFB1203", floodDir: 35 };
const HARMONIC: readonly Imagined[] = [
  GATE,
  { id: "SAMPLE2", name: "West Bay Roads", lat: 46.836, lon: -30.035, like: "noaa/SFB1221", floodDir: 350 },
];
/** Predicted by the first of the others, with the differences of real stations. */
const SUBORDINATE: readonly Imagined[] = [
  { id: "SAMPLE3", name: "Skerrow Passage", lat: 46.872, lon: -29.9, like: "noaa/ACT0111", floodDir: 60 },
  { id: "SAMPLE4", name: "The Ledge, south", lat: 46.764, lon: -30.055, like: "noaa/ACT0141", floodDir: 80 },
];

function realStation(id: string): Station {
  const station = stationsById.get(id);
  if (!station) throw new Error(`no station ${id}`);
  return station;
}

/**
 * A row is read by the order of its fields. Constituents without an amplitude are dropped, and a
 * station with no mean flow on record gets 0.
 */
function harmonicRow(
  station: Station,
  { id, name, lat, lon, floodDir }: Omit<Imagined, "like">,
  ebbDir: number,
): unknown {
  const cons = station.harmonic_constituents
    .filter(({ amplitude }) => amplitude > 0)
    .map(({ name: constituent, amplitude, phase }) => [constituent, round(amplitude, 3), round(phase, 1)]);
  return [id, 0, lat, lon, name, floodDir, ebbDir, 1, cons, round(station.current?.mean_flow ?? 0, 3)];
}

/**
 * Borrows the differences of a real station but applies them to GATE, whichever station the real
 * one refers to. A station without offsets cannot serve as a model, and stops the build.
 */
function subordinateRow({ id, name, lat, lon, like, floodDir }: Imagined): unknown {
  const offsets = realStation(like).current?.offsets;
  if (!offsets) throw new Error(`${like} has constants of its own`);
  // A difference missing from the record changes nothing: 0 minutes for a time, and below a ratio
  // of 1 for a speed.
  const { flood_time = 0, slack_before_ebb = 0, ebb_time = 0, slack_before_flood = 0 } = offsets;
  const minutes = [flood_time, slack_before_ebb, ebb_time, slack_before_flood];
  const ratios = [offsets.flood_speed_ratio ?? 1, offsets.ebb_speed_ratio ?? 1].map((ratio) => round(ratio, 2));
  // The index of GATE, 0, also has to be its place in the file's harmonic list. That holds only
  // while stationFile puts the imagined stations before the real ones.
  return [id, lat, lon, name, HARMONIC.indexOf(GATE), floodDir, (floodDir + 180) % 360, minutes, ratios];
}

const stationFile = (): Uint8Array => {
  const near = stations.filter(
    ({ kind, type, license, latitude, longitude }) =>
      kind === "current" &&
      type === "reference" &&
      license.type === "public domain" &&
      haversine(HONOLULU.lat, HONOLULU.lon, latitude, longitude) < WITHIN_M,
  );
  const real = near.map((station) => {
    const { id, name, latitude: lat, longitude: lon, current } = station;
    // Real stations bring their own ebb direction, which need not be the reverse of the flood.
    const { flood_direction: floodDir = 0, ebb_direction: ebbDir = 0 } = current ?? {};
    return harmonicRow(station, { id: stationId(id), name, lat, lon, floodDir }, ebbDir);
  });
  // An imagined ebb runs straight against its flood, wrapped at the full circle: 350 gives 530 %
  // 360 = 170.
  const imagined = HARMONIC.map((one) => harmonicRow(realStation(one.like), one, (one.floodDir + 180) % 360));
  return utf8(
    JSON.stringify({
      ...{ format: CURRENTS_FORMAT, schema: CURRENTS_SCHEMA },
      ...{ harmonic: [...imagined, ...real], subordinate: SUBORDINATE.map(subordinateRow) },
    }),
  );
};

/**
 * The list is not cut by place: all of it travels as the single tile of zoom 0.
 */
export const currentsSource = (): TileSource => tideSource(CURRENTS_SOURCE, "json", [0, 0, 0], stationFile());

/**
 * The file is built again for its hash, so stationFile must give the same bytes each time for this
 * name to fit what currentsSource holds.
 */
export const currentsDocument = (): unknown => ({
  format: CURRENTS_FORMAT,
  file: `${hashOf(stationFile())}/stations.json`,
});
