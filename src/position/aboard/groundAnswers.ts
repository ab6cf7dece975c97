// What the ground is under the sources of a position, read again only when the charts or the places change.
import { type Ground, type GroundWindow, groundAround } from "./groundAround.ts";

/** What this needs of the core's map of land and water. */
export interface LandGround {
  /** Changes with whatever the map holds. */
  readonly version: number;
  ground(lat: number, lon: number, radiusM: number): Ground | null;
  /** Whether the disc meets land that is held only coarsely. */
  coarse(lat: number, lon: number, radiusM: number): boolean;
}

type Read<T> = (lat: number, lon: number, marginM: number) => T;

/** Answers of the last step and of this one; those not asked for again are forgotten. */
class Answers<T> {
  private kept = new Map<string, T>();
  private asked = new Map<string, T>();

  reader(read: Read<T>): Read<T> {
    return (lat, lon, marginM) => {
      const key = `${lat},${lon},${marginM}`;
      // Null is an answer too: nobody knows the ground there.
      let answer = this.asked.get(key);
      if (answer === undefined) answer = this.kept.get(key);
      if (answer === undefined) answer = read(lat, lon, marginM);
      this.asked.set(key, answer);
      return answer;
    };
  }

  endStep(): void {
    this.kept = this.asked;
    this.asked = new Map();
  }

  clear(): void {
    this.kept.clear();
  }
}

export class GroundAnswers {
  private readonly grounds = new Answers<Ground | null>();
  private readonly coarse = new Answers<boolean>();
  private window: GroundWindow | null = null;
  private highWater: number | undefined;
  private landVersion = -1;

  /** The readers of one step. The depth window comes first, the land map tells what the window does not. */
  readers(
    window: GroundWindow | null,
    land: LandGround | null,
  ): { ground: Read<Ground | null>; coarse: Read<boolean> } {
    const highWater = window?.tide.high;
    const landVersion = land?.version ?? -1;
    if (window !== this.window || highWater !== this.highWater || landVersion !== this.landVersion) {
      this.grounds.clear();
      this.coarse.clear();
    }
    this.window = window;
    this.highWater = highWater;
    this.landVersion = landVersion;
    return {
      ground: this.grounds.reader(
        (lat, lon, m) => groundAround(window, lon, lat, m) ?? land?.ground(lat, lon, m) ?? null,
      ),
      coarse: this.coarse.reader(
        (lat, lon, m) => groundAround(window, lon, lat, m) === null && land?.coarse(lat, lon, m) === true,
      ),
    };
  }

  endStep(): void {
    this.grounds.endStep();
    this.coarse.endStep();
  }
}
