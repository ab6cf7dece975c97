// Somebody looks about on the chart of the sample waters: the same moves each time.
import { setTimeout as sleep } from "node:timers/promises";
import { OBJECTS } from "../../../standin/data/area.ts";
import { SeededRandom } from "../../made/seededRandom.ts";
import type { WatchedBrowser } from "./watchedBrowser.ts";

const MOVE_MS = 500;
/** A busy machine may take longer for a whole chart: the journey goes on. */
const WHOLE_MS = 5000;
/** What follows a whole chart: its surroundings, and the anchorages of the view. */
const SETTLE_MS = 3000;
const START_MS = 60_000;

const { lon, lat } = OBJECTS.westBay;
const HOME = JSON.stringify({ center: [lon, lat], zoom: 14, bearing: 0 });
/** The sample waters end some degrees beyond. */
const FAR_DEG = 0.25;

export class ChartJourney {
  moves = 0;
  private readonly browser: WatchedBrowser;
  private readonly random = new SeededRandom(1);

  constructor(browser: WatchedBrowser) {
    this.browser = browser;
  }

  /** Waits for the chart, painted by that engine. */
  async begin(engine: string): Promise<void> {
    const isPainted = `globalThis.__quillomarn?.depthChart?.shownWhole() && __quillomarn.depthChart.engine === "${engine}"`;
    if (!(await this.until(isPainted, START_MS))) throw new Error(`no chart was painted by the ${engine}`);
    // So that the chart no longer follows the boat.
    await this.browser.run(`void __quillomarn.map.fire("dragstart")`);
  }

  /** Comes back to where it began. */
  async travel(minutes: number): Promise<void> {
    const endsAt = performance.now() + 60_000 * minutes;
    while (performance.now() < endsAt) {
      await this.move();
      // Often the next move comes before the chart is whole.
      if (this.random.chance(0.5)) await this.whole();
    }
    await this.browser.run(`void __quillomarn.map.jumpTo(${HOME})`);
    await this.whole();
    await sleep(SETTLE_MS);
  }

  private async move(): Promise<void> {
    this.moves += 1;
    await this.browser.run(`new Promise((resolve) => {
      const { map } = __quillomarn;
      const { lng, lat } = map.getCenter();
      if (Math.max(Math.abs(lng - ${lon}), Math.abs(lat - ${lat})) > ${FAR_DEG}) map.jumpTo(${HOME});
      map.once("moveend", () => resolve());
      map.${this.step()};
    })`);
  }

  /** Mostly pans. */
  private step(): string {
    const { random } = this;
    const ease = `{ duration: ${MOVE_MS} }`;
    const kind = random.next();
    if (kind < 0.6) return `panBy([${random.between(-800, 800)}, ${random.between(-500, 500)}], ${ease})`;
    return kind < 0.9 ? `zoomTo(${random.between(11, 17)}, ${ease})` : `rotateTo(${random.between(0, 360)}, ${ease})`;
  }

  private whole(): Promise<boolean> {
    return this.until("__quillomarn.depthChart.shownWhole()", WHOLE_MS);
  }

  private async until(condition: string, withinMs: number): Promise<boolean> {
    const endsAt = performance.now() + withinMs;
    while (performance.now() < endsAt) {
      if (await this.browser.run(condition)) return true;
      await sleep(50);
    }
    return false;
  }
}
