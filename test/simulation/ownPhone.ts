// This device's own GPS, which in some nights errs alone while the boat's is silent.
import { bearing, distanceM, type LatLon, localDestination } from "../../src/geo.ts";
import type { DragView } from "../../src/watch/anchor/anchorView.ts";
import type { World } from "./world.ts";

export const ACCURACY_M = 10;
const COARSE_M = 28;
const COARSE_MS = 20_000;
const ROWS_MPS = 1.2;
/** Only then does one that repeats its place count as one that stands still, also after a restart. */
export const NOTICED_MS = 60_000;
const LATEST_MS = 200_000;

interface Told extends LatLon {
  readonly acc: number;
  /** How long ago it was observed. */
  readonly ageMs?: number;
}

interface Stray {
  /** For so long what it tells counts as the boat's place. */
  readonly countsMs: number;
  /** It is off the boat then, and its user says so. */
  readonly isAshore?: true;
  /** Null once it has ended. `here`: where the boat is. */
  tells(strayMs: number, here: LatLon): Told | null;
}

/** `left`: where the boat lay when it began. */
type BeginStray = (left: LatLon, watch: { readonly circle: LatLon; readonly radius: number }) => Stray;

/** In the dinghy, over the anchor, and as far beyond it as her circle reaches. */
const rowsAshore: BeginStray = (left, { circle, radius }) => {
  const course = bearing(left.lat, left.lon, circle.lat, circle.lon);
  const overM = distanceM(left, circle);
  const rowedM = (ms: number) => Math.min((ms / 1000) * ROWS_MPS, overM + 2 * radius);
  return {
    countsMs: ((overM + 0.9 * radius) / ROWS_MPS) * 1000,
    isAshore: true,
    tells: (ms) => ({ ...localDestination(left.lat, left.lon, rowedM(ms), course), acc: ACCURACY_M }),
  };
};

const growsCoarse: BeginStray = () => ({
  countsMs: COARSE_MS,
  tells: (ms, { lat, lon }) =>
    ms > COARSE_MS ? null : { ...localDestination(lat, lon, COARSE_M / 2, 0), acc: COARSE_M },
});

const standsStill: BeginStray = ({ lat, lon }) => ({
  countsMs: NOTICED_MS,
  tells: () => ({ lat, lon, acc: ACCURACY_M }),
});

/** It has ended, and the system hands over the last place that it knew, again and again. */
const tellsOldPlace: BeginStray = ({ lat, lon }) => ({
  countsMs: 0,
  tells: (ms) => ({ lat, lon, acc: ACCURACY_M, ageMs: ms }),
});

export class OwnPhone {
  /** The watch that this device keeps. */
  drag: DragView | undefined;
  /** When it last told the truth, and when what it told last counted. */
  heardM = Number.NEGATIVE_INFINITY;
  countedM = Number.NEGATIVE_INFINITY;
  /** Where the boat was when a wrong place last counted. */
  misledAt: LatLon | null = null;
  private readonly world: World;
  private readonly begin: BeginStray | null;
  private readonly afterMs: number;
  private stray: (Stray & { readonly sinceM: number }) | null = null;
  private isAshore = false;

  constructor(world: World) {
    const { random } = world;
    this.world = world;
    this.begin = random.pick([null, null, rowsAshore, growsCoarse, standsStill, tellsOldPlace]);
    this.afterMs = random.whole(0, LATEST_MS);
  }

  tells(): Told | null {
    const { clock, boat, reception } = this.world;
    const here = boat.at(clock.m);
    this.stray ??= this.strays(here);
    if (this.stray) return this.tellsWrongly(this.stray, here);
    this.heardM = clock.m;
    this.countedM = clock.m;
    const seen = reception.ownSeen();
    return seen && { lat: seen.lat, lon: seen.lon, acc: ACCURACY_M };
  }

  private strays(here: LatLon): OwnPhone["stray"] {
    const { clock, reception } = this.world;
    const { circle, radius = 0, source } = this.drag ?? {};
    const isDue = reception.kind === "none" && reception.ownKind === "good";
    if (!this.begin || !isDue || clock.m - reception.sinceM < this.afterMs || source?.kind !== "boat") return null;
    return circle ? { ...this.begin(here, { circle, radius }), sinceM: clock.m } : null;
  }

  private tellsWrongly({ sinceM, countsMs, isAshore, tells }: NonNullable<OwnPhone["stray"]>, here: LatLon) {
    const { clock, command } = this.world;
    const ms = clock.m - sinceM;
    if (ms <= countsMs) {
      this.countedM = clock.m;
      this.misledAt = here;
    } else if (isAshore) this.isAshore ||= command({ type: "aboard.tap", aboard: false });
    return tells(ms, here);
  }
}
