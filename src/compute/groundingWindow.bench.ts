// The dearest judgement of the ground: a boat that moves, nobody knows where to. Each call is timed alone.
import { bench, describe } from "vitest";
import { madeDepthFact, madeDepthWindow } from "../../test/made/madeDepthWindow.ts";
import { groundingVerdict } from "../watch/depth/depthJudgement.ts";
import { DEFAULT_DEPTH_PARAMS } from "./depthAlarmSettings.ts";

/** 128 × 128 cells of 4.2 m. */
const fix = { lat: 64, lon: 24 };
const fact = madeDepthFact(madeDepthWindow(fix, (east, north) => 30 + 10 * Math.sin(east / 40) * Math.cos(north / 30)));

for (const groundAlarmSec of [5, 60]) {
  describe(`a skipper who reacts within ${groundAlarmSec} s`, () => {
    const boat = { ...DEFAULT_DEPTH_PARAMS, groundAlarmSec };
    bench("on a known course at 10 m/s", () => {
      groundingVerdict(fact, { ...fix, sog: 10, cog: 30 }, boat, "known");
    });
    for (const sog of [2, 10, 60]) {
      bench(`in any direction at ${sog} m/s`, () => {
        groundingVerdict(fact, { ...fix, sog }, boat, "known");
      });
    }
  });
}
