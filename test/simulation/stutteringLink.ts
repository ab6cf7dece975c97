// A link that stutters: now and then nothing comes, and then everything at once.
import type { World } from "./world.ts";

/** Less than a position lasts, so that nobody has to hear of it. */
const STALL_MAX_MS = 1500;

export class StutteringLink {
  private readonly world: World;
  private readonly stalls: boolean;
  private stalledUntilM = 0;

  constructor(world: World) {
    this.world = world;
    this.stalls = world.random.chance(0.3);
    const stall = () => {
      this.stalledUntilM = world.clock.m + world.random.whole(100, STALL_MAX_MS);
      world.clock.set(stall, world.random.whole(5_000, 60_000));
    };
    if (this.stalls) stall();
  }

  hear(sentence: string, source: string): void {
    const { clock } = this.world;
    const input = { kind: "nmea", sentence, source };
    if (this.stalledUntilM <= clock.m) this.world.hear(input);
    else clock.set(() => this.world.hear(input), this.stalledUntilM - clock.m);
  }
}
