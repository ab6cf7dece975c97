// Where the sample sailors came from, for the maps of their trips.
import type { Asked } from "../asked.ts";
import { nextStampUs, stampText } from "../store/stamps.ts";
import type { SampleSailors } from "./sampleSailors.ts";

const DAY_MS = 86_400_000;

/**
 * A later trip of the same sailor sets out from where the earlier one ended: Mara's second begins
 * at [-7.9, 56.5], the last point of her first. Tom's ends where it began.
 */
const TRIPS: readonly {
  readonly sailor: keyof SampleSailors;
  readonly endDaysAgo: number;
  readonly days: number;
  readonly way: readonly (readonly [lon: number, lat: number])[];
}[] = [
  {
    ...{ sailor: "mara", endDaysAgo: 420, days: 24 },
    way: [
      [5.3, 60.4],
      [4.6, 60],
      [-0.6, 60.3],
      [-1.2, 60.1],
      [-6.2, 58.6],
      [-7.9, 56.5],
    ],
  },
  {
    ...{ sailor: "mara", endDaysAgo: 60, days: 17 },
    way: [
      [-7.9, 56.5],
      [-10.8, 54],
      [-14, 50.2],
      [-21, 48.1],
      [-29.9, 46.9],
    ],
  },
  {
    ...{ sailor: "tom", endDaysAgo: 6, days: 1 },
    way: [
      [-30.05, 46.8],
      [-29.85, 46.88],
      [-29.7, 46.78],
      [-29.82, 46.7],
      [-30.05, 46.8],
    ],
  },
  {
    ...{ sailor: "ines", endDaysAgo: 200, days: 26 },
    way: [
      [-8.8, 42.2],
      [-10, 39],
      [-13.5, 29],
      [-24, 20],
      [-42, 15.5],
      [-60.9, 14],
    ],
  },
  {
    ...{ sailor: "ines", endDaysAgo: 30, days: 22 },
    way: [
      [-60.9, 14],
      [-62, 24],
      [-53, 36],
      [-38, 43.5],
      [-29.8, 46.7],
    ],
  },
];

/**
 * Writes one row for each trip, with the way kept as JSON in the order it was sailed. The ids come
 * from the index, as in "sample-trip-0", so they stay the same in every new database as long as
 * the list keeps its order.
 */
export function addSampleTrips({ db, nowMs }: Asked<null>, sailors: SampleSailors): void {
  for (const [i, { sailor, endDaysAgo, days, way }] of TRIPS.entries()) {
    // The start is counted back from the end: Mara's first trip ended 420 days ago and took 24, so
    // it began 444 days ago.
    const endMs = nowMs - endDaysAgo * DAY_MS;
    // The trip counts as updated when it ended, while the server's stamp is taken anew for each
    // row from the present time.
    db.run(
      `INSERT INTO trips (user_id, id, vessel_id, start_ms, end_ms, sketch, updated_at, server_updated_at)
      VALUES (:user, :id, :vessel, :startMs, :endMs, :sketch, :updated, :stamp)`,
      {
        ...{ user: sailors[sailor], id: `sample-trip-${i}`, vessel: `sample-${sailor}`, endMs },
        ...{ startMs: endMs - days * DAY_MS, sketch: JSON.stringify(way), updated: new Date(endMs).toISOString() },
        stamp: stampText(nextStampUs(db, nowMs)),
      },
    );
  }
}
