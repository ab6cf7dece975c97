// The boats of the sample sailors. They tell where they are as long as the backend runs for somebody to look at.
import { randomBytes, randomUUID } from "node:crypto";
import { localDestination } from "../../../src/geo.ts";
import { parseJson } from "../../../src/json.ts";
import { placeOnWay, type SampleWay } from "../../data/way.ts";
import type { Asked } from "../asked.ts";
import type { Subject } from "../subject.ts";
import { addSamplePhoto } from "./samplePhoto.ts";
import type { SampleSailors } from "./sampleSailors.ts";

/**
 * A nautical mile in an hour, as metres per second: 5 knots are about 2.57.
 */
const KNOT_MPS = 1852 / 3600;
const HOUR_MS = 3_600_000;
/** How far on either side of the own boat the other one turns, and how close she comes. */
const MEET_M = 1500;
const PASS_M = 120;
const MEET_KNOTS = 5;

interface SampleBoat {
  readonly sailor: keyof SampleSailors;
  readonly name: string;
  readonly about: string;
  readonly share: string;
  readonly knots: number;
  readonly way: SampleWay;
}

/**
 * The place in this list also gives each boat her device, her photo and her start on the journey,
 * so a new order changes all three.
 */
const BOATS: readonly SampleBoat[] = [
  {
    ...{ sailor: "mara", name: "Solveig", about: "A wooden sloop from before the war.", share: "everyone", knots: 0 },
    way: [[-29.9985, 46.8305]],
  },
  {
    ...{ sailor: "tom", name: "Quickstep", about: "Light, fast and wet.", share: "everyone", knots: 5 },
    way: [
      [-30.05, 46.8],
      [-30.04, 46.87],
      [-30.11, 46.85],
    ],
  },
  {
    ...{ sailor: "ines", name: "Pimienta", about: "A home with a galley.", share: "nearby", knots: 0 },
    way: [[-29.8015, 46.7478]],
  },
];

/**
 * A boat comes before the rows that name her. Her live row starts without a position, which the
 * last call fills in from her way.
 */
export function addSampleBoats(asked: Asked<null>, sailors: SampleSailors): void {
  const { db, nowMs } = asked;
  const vessels = BOATS.map(({ sailor, name, about, share, knots, way }, i) => {
    const [vessel, account] = [`sample-${sailor}`, sailors[sailor]];
    const row = { vessel, account, name, about, share, nowMs };
    // Twenty days ago, which is before the oldest point of the journey below.
    const sharedMs = nowMs - 20 * 24 * HOUR_MS;
    db.run(
      `INSERT INTO boats (vessel, name, owner, about, share, shared_at)
      VALUES (:vessel, :name, :account, :about, :share, :sharedMs)`,
      { ...row, sharedMs },
    );
    // The same device as in her live row. One without a seat would lose its hold on her position
    // as soon as a tie of her seats ends.
    db.run("INSERT INTO seats VALUES (:vessel, :device, :account, TRUE, 0, '')", { ...row, device: `5a5a5a5a5a0${i}` });
    db.run("INSERT INTO crew_stays VALUES (:vessel, :account, 0, NULL, FALSE, NULL, FALSE)", row);
    db.run("INSERT INTO sample_ways VALUES (:vessel, :way, :knots, :nowMs)", {
      ...row,
      knots,
      way: JSON.stringify(way),
    });
    db.run(
      `INSERT INTO boat_live (vessel, device, account, tier, lease_at, call_token)
      VALUES (:vessel, :device, :account, 2, :nowMs, :token)`,
      { ...row, device: `5a5a5a5a5a0${i}`, token: randomBytes(16).toString("base64url") },
    );
    addSamplePhoto(asked, { author: account, kind: "boat", vessel, seed: i });
    // A journey behind her: a point for each hour of ten days.
    for (let hour = 36; hour < 240; hour += 1) {
      const at = nowMs - hour * HOUR_MS;
      // The hours count into the past, so older points lie further along and she sails the way
      // against its order. At 2 metres a second they are 7.2 km apart, and each boat is 80 km of
      // way from the one before.
      const { lon, lat } = placeOnWay(JOURNEY, 2, hour * 3600 + i * 40_000);
      db.run("INSERT INTO boat_fixes VALUES (:vessel, :at, :lon, :lat)", { vessel, at, lon, lat });
    }
    return vessel;
  });
  const flotilla = { id: randomUUID(), owner: sailors.mara, key: randomBytes(32).toString("base64url"), nowMs };
  db.run("INSERT INTO flotillas VALUES (:id, 'Island Round', :owner, :key, :nowMs)", flotilla);
  for (const vessel of vessels) {
    // The owner is read from the boat's row, so the boats have to be stored by now.
    db.run("INSERT INTO flotilla_boats SELECT :id, vessel, owner, :nowMs FROM boats WHERE vessel = :vessel", {
      ...{ ...flotilla, vessel },
    });
  }
  moveSampleBoats(asked);
}

/** Round both islands, well clear of them. */
const JOURNEY: SampleWay = [
  [-30.05, 46.9],
  [-29.85, 46.88],
  [-29.7, 46.78],
  [-29.82, 46.7],
  [-30.05, 46.74],
];

/**
 * Works out each place from when the way was begun, not from the last place, so late or missed
 * calls add no error. At 5 knots a boat is 154 m along after a minute.
 */
export function moveSampleBoats({ db, nowMs }: Asked<null>): void {
  const boats = db.all<{ vessel: string; way: string; knots: number; begun: number }>("SELECT * FROM sample_ways");
  for (const { vessel, way, knots, begun } of boats) {
    const speed = knots * KNOT_MPS;
    const { lon, lat, cog } = placeOnWay(parseJson(way) as SampleWay, speed, (nowMs - begun) / 1000);
    // All three times are set even for a boat that lies still, so she too counts as heard just
    // now.
    db.run(
      `UPDATE boat_live SET lon = :lon, lat = :lat, heading = :cog, speed = :speed, fixed_at = :nowMs, seen_at = :nowMs,
        saved_at = :nowMs WHERE vessel = :vessel`,
      { vessel, lon, lat, cog, speed, nowMs },
    );
  }
}

/** Past the boat that somebody here looks after. */
function meet(asked: Asked<null>): string {
  const { db, nowMs } = asked;
  // Sample boats are known by their row in sample_ways. Of the others, the one with the newest
  // position is taken.
  const own = db.get<{ lon: number; lat: number; name: string }>(
    `SELECT lon, lat, name FROM boat_live JOIN boats ON boats.vessel = boat_live.vessel
    WHERE lat IS NOT NULL AND boat_live.vessel NOT IN (SELECT vessel FROM sample_ways) ORDER BY fixed_at DESC`,
  );
  if (!own) return "No boat tells where she is yet: go aboard one, and start her track.";
  // The place to pass is 120 m north of where she is now. It does not follow her if she moves on.
  const beside = localDestination(own.lat, own.lon, PASS_M, 0);
  // From 1500 m west of that place to 1500 m east of it. At 5 knots the first half takes 583
  // seconds, the ten minutes that the answer promises. A way wants longitude first, unlike
  // localDestination.
  const way = [270, 90].map((towards) => {
    const { lon, lat } = localDestination(beside.lat, beside.lon, MEET_M, towards);
    return [lon, lat];
  });
  // The boat that addSampleBoats made for tom. The answer below spells out her name, so both have
  // to change together.
  const met = "sample-tom";
  // Begun is set anew as well, or the time spent on her old way would put her somewhere along this
  // one.
  db.run("UPDATE sample_ways SET way = :way, knots = :knots, begun = :nowMs WHERE vessel = :met", {
    ...{ met, nowMs, knots: MEET_KNOTS, way: JSON.stringify(way) },
  });
  // Puts her at the western end at once, without waiting for the next round.
  moveSampleBoats(asked);
  return `Quickstep comes towards ${own.name} and passes her in ten minutes.`;
}

/**
 * A way goes with its boat when she is deleted, so moveSampleBoats finds no way without a boat.
 */
export const sampleFleet: Subject = {
  schema: [
    `CREATE TABLE sample_ways (vessel TEXT PRIMARY KEY REFERENCES boats ON DELETE CASCADE, way TEXT NOT NULL,
      knots REAL NOT NULL, begun INTEGER NOT NULL) STRICT`,
  ],
  commands: {
    meet: { usage: "meet", does: "send another sailor's boat past your own", run: (_, asked) => meet(asked) },
  },
};
