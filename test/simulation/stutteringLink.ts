// A link that stutters: now and then nothing comes, and then everything at once.
import type { Air } from "./world.ts";

/** Less than a position lasts, so that nobody has to hear of it. */
const STALL_MAX_MS = 1500;

export class StutteringLink {
  private readonly air: Air;
  private readonly stalls: boolean;
  private stalledUntilM = 0;

  constructor(air: Air) {
    this.air = air;
    this.stalls = air.random.chance(0.3);
    const stall = () => {
      this.stalledUntilM = air.clock.m + air.random.whole(100, STALL_MAX_MS);
      air.clock.set(stall, air.random.whole(5_000, 60_000));
    };
    if (this.stalls) stall();
  }

  hear(sentence: string, source: string): void {
    const { clock } = this.air;
    const input = { kind: "nmea", sentence, source };
    if (this.stalledUntilM <= clock.m) this.air.hear(input);
    else clock.set(() => this.air.hear(input), this.stalledUntilM - clock.m);
  }
}
