// The whole core under way: the crew hears once, and in time, of a charted rock and of a ship in the way.
import { expect, test } from "vitest";
import { distanceM, localDestination } from "../../src/geo.ts";
import { encodeAisMessage } from "../../src/nmea/ais/aisEncode.ts";
import { KNOT_MPS } from "../../src/units.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { DataService } from "../../standin/data/service.ts";
import { aisSentences } from "../made/madeBoat.ts";
import { ReleaseBoat, START_MS } from "./releaseBoat.ts";

/**
 * Plays two encounters second by second through pass(), whose callback both watches what the core
 * has said and sets up what it hears next. The rock test switches the GPS on and off and notes the
 * distance at each new notice; the ship test sends AIS positions and notes when the first red
 * shows. The cases share one data service, but each has its own boat.
 */
const SPEED_MPS = 6 * KNOT_MPS;
const service = new DataService(START_MS);

// A precision of -1 accepts less than 5 m either way, so the notice has to come between 120 and
// 130 m from the rock.
test.each<[string, number, number, number[], boolean?]>([
  ["straight at it: once, with room to turn away", 0, 0, [expect.closeTo(125, -1)]],
  ["and the same while her GPS pauses again and again", 0, 8, [expect.closeTo(125, -1)]],
  ["and the same with a GPS that tells no speed", 0, 0, [expect.closeTo(125, -1)], false],
  ["past it: never", 150, 0, []],
])("a boat goes north to a rock, %s", (_, asideM, pauseS, toldAtM, tellsSpeed = true) => {
  const { lat, lon } = OBJECTS.tarRock;
  const aim = localDestination(lat, lon, asideM, 90);
  // She starts 500 m south of a point that lies asideM east of the rock. At 6 knots 250 s carry
  // her about 770 m, well past it, so a second notice on the way out would show too.
  const boat = new ReleaseBoat(service, localDestination(aim.lat, aim.lon, 500, 180));
  Object.assign(boat, { speed: SPEED_MPS, tellsSpeed });
  const told: number[] = [];
  let second = 0;
  boat.pass(250, () => {
    second += 1;
    // With a pause of 8 the GPS is silent after seconds 10 to 17, 30 to 37 and so on; with 0 it
    // speaks throughout.
    boat.hasGps = (second + 10) % 20 >= pauseS;
    const { length } = boat.rows(/hazard-notice/).filter(({ action }) => action === "notice");
    if (length > told.length) told.push(distanceM(boat.at, OBJECTS.tarRock));
    return false;
  });
  expect(told).toEqual(toldAtM);
});

test("a ship steers for the boat: red minutes before, and told of once", () => {
  const boat = new ReleaseBoat(service, { lat: 46.7, lon: -30.1 });
  boat.speed = SPEED_MPS;
  boat.device.command("ais.picture", { on: true });
  const [meetS, shipMps] = [600, 12 * KNOT_MPS];
  // Six knots for 600 s put the meeting point about 1852 m north of her start.
  const meeting = localDestination(boat.at.lat, boat.at.lon, SPEED_MPS * meetS, 0);
  let second = 0;
  let redS = 0;
  boat.pass(meetS + 300, () => {
    const reds = boat.device.state?.collision?.reds ?? [];
    if (reds.length > 0 && redS === 0) redS = second;
    if (second % 10 === 0) {
      // The distance is negative until the meeting, which turns the bearing round: at second 0 the
      // ship is some 3700 m east of the meeting point, and comes west at 12 knots.
      const place = localDestination(meeting.lat, meeting.lon, shipMps * (second - meetS), 270);
      const position = { ...place, cls: "A", sog: 12, cog: 270 } as const;
      const [raw] = encodeAisMessage({ messageType: 1, mmsi: 211_000_001, own: false, position });
      for (const sentence of aisSentences(raw?.payload ?? "", raw?.fill ?? 0, 1)) {
        boat.device.receive({ kind: "nmea", sentence, source: "tcp" });
      }
    }
    second += 1;
    return false;
  });
  // The first red has to come before second 360, more than four minutes ahead of the meeting.
  expect(meetS - redS).toBeGreaterThan(240);
  expect(boat.rows(/ais-collision/)).toMatchObject([{ mmsi: 211_000_001 }]);
});
