// Where the page draws the boat, and what the chart says of the water there: for whoever measures from her.
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import type { TrueWind } from "../../../src/wind/trueWindNow.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { BoatPlace, BoatSource } from "../../model/position/boatSource.ts";

export class ShownBoat {
  place: BoatPlace | null = null;
  private wind: TrueWind | null = null;
  readonly windChanged = new Listeners<TrueWind | null>();
  readonly depthChanged = new Listeners<ProbeAnswer | null>();
  private readonly source: Pick<BoatSource, "pick">;
  private answer: ProbeAnswer | null = null;

  constructor(source: Pick<BoatSource, "pick">) {
    this.source = source;
  }

  /** Else her place is the last known one, and nothing can be judged by it. */
  get isHeard(): boolean {
    return this.source.pick !== null;
  }

  /** She tells where she is herself. */
  get hasOwnGps(): boolean {
    return this.source.pick?.kind === "boat-gps";
  }

  /** Null while none is heard. */
  get trueWind(): TrueWind | null {
    return this.wind;
  }

  setTrueWind(wind: TrueWind | null): void {
    this.wind = wind;
    this.windChanged.tell(wind);
  }

  /** Null while it is not known. */
  get depth(): ProbeAnswer | null {
    return this.answer;
  }

  setDepth(answer: ProbeAnswer | null): void {
    this.answer = answer;
    this.depthChanged.tell(answer);
  }

  /** Of the water under her now; null on land and where the chart does not tell. */
  get chartDepthM(): number | null {
    const { known = false, water = false, currentDepth = 0 } = this.answer ?? {};
    return known && water && currentDepth > 0 ? currentDepth : null;
  }
}
