// The first answer for every file of the release is spoilt: the core shows nothing wrong, says what it refused, and finds
// its way by itself.
import { expect, test } from "vitest";
import { OBJECTS } from "../../standin/data/area.ts";
import { type DataFault, DataService, type ServedAnswer } from "../../standin/data/service.ts";
import { ReleaseBoat, START_MS } from "./releaseBoat.ts";

class SpoilingService extends DataService {
  readonly asked = new Set<string>();
  private readonly how: DataFault;

  constructor(how: DataFault) {
    super(START_MS);
    this.how = how;
  }

  override faultOf(path: string): DataFault | undefined {
    return this.asked.has(path) ? undefined : this.how;
  }

  override answer(path: string, range?: string, nowMs?: number): ServedAnswer {
    const answer = super.answer(path, range, nowMs);
    this.asked.add(path);
    return answer;
  }
}

/** How the core names a file of the release in its log. */
function nameOf(path: string): string {
  const [, kind, rest = ""] = /^blocks\/v1\/(?:([bid])\/)?(.*)$/.exec(path) ?? [];
  const hash = /([0-9a-f]{16})\.\w+$/.exec(rest)?.[1];
  if (kind === "i") return `index ${/^\d+\/\d+\/\d+/.exec(rest)?.[0]}`;
  return kind === undefined ? "manifest" : kind === "d" ? `document d-${hash}` : `block ${hash}`;
}

test.each<DataFault>(["missing", "unavailable", "damaged", "short", "off", "endless"])(
  "every file is %s at first",
  (how) => {
    const service = new SpoilingService(how);
    const boat = new ReleaseBoat(service, OBJECTS.westBay);
    let worstM = 0;
    for (let i = 0; i < 12; i += 1) {
      boat.pass(30, () => {
        worstM = Math.max(worstM, Math.abs(boat.shownM - boat.trueM()) || 0);
        return false;
      });
      // A file that never ended is tried again in a day, or on another network.
      if (how === "endless") boat.device.receive({ kind: "net", online: true });
    }
    expect(worstM).toBeLessThan(0.2);
    expect(boat.shownM).toBeCloseTo(boat.trueM(), 1);
    expect(boat.rows(/hazard-window/).at(-1)).toMatchObject({ action: "whole" });
    const refused = new Set(boat.rows(/fetch-failed/).map(({ what }) => what));
    expect(refused).toEqual(new Set([...service.asked].map(nameOf)));
    expect(service.asked.size).toBeGreaterThan(20);
  },
  60_000,
);
