// A boat over charted waters. A new chart release is published, and the network goes for good when half of it has come.
import { b64url } from "../../../src/bytes.ts";
import { API_ROOT } from "../../../src/data/bathymetry/dataRoots.ts";
import { RELEASES, sampleData } from "../../../standin/data/sampleData.ts";
import { DataService } from "../../../standin/data/service.ts";
import type { Scenario } from "../world.ts";

/** After faults the depths must be there again by then. */
const BACK_MS = 60_000;
/** The old release is aboard for good: nothing has gone wrong since it came. */
const ABOARD_MS = 25_000;

let files: ReturnType<typeof sampleData> | undefined;

export const halfRelease: Scenario = {
  name: "half a release",
  start({ clock, random, answer, command, calmMs }) {
    files ??= sampleData();
    const service = new DataService(clock.now(), files);
    let left = Number.POSITIVE_INFINITY;
    let isKnown = false;
    let isExpected = false;

    const settings = { hullM: 12, draft: 2, alarmUkc: 1, groundAlarmMode: "chart" };
    const configure = () => {
      command({ type: "anchor.settings", ...settings });
      clock.set(configure, 30_000);
    };
    configure();
    clock.set(
      () => {
        isExpected = isKnown && calmMs() > ABOARD_MS;
        service.release = "resurveyed";
        left = random.whole(0, 25);
        command({ type: "land.release", version: RELEASES.resurveyed.version });
      },
      random.whole(30_000, 60_000),
    );

    return {
      perform: ({ kind, id, url }) => {
        if (kind !== "http" || typeof url !== "string" || !url.startsWith(`${API_ROOT}/`)) return false;
        left -= 1;
        const found = left < 0 ? null : service.answer(url.slice(API_ROOT.length + 1), undefined, clock.now());
        const said = found
          ? { ok: found.status === 200, status: found.status, bin: b64url(found.body) }
          : { ok: false };
        answer({ kind: "fetched", id, ...said }, random.whole(20, 400));
        return true;
      },
      invariants: [
        {
          name: "the depths aboard stay",
          afterStep: ({ state }) => {
            isKnown = state.depth?.ground.ground !== undefined;
            if (!isExpected || isKnown || calmMs() < BACK_MS) return;
            throw new Error(`there are none: ${JSON.stringify(state.depth?.ground)}, with ${left} files left`);
          },
        },
      ],
    };
  },
};
