// The built service at anchor for hours or days, as fast as it can work them off.
import { fileURLToPath } from "node:url";
import type { MainToService } from "../../src/coreHost/hostMessages.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { BUSY_HOME, busyBoat } from "../replay/busyBoat.ts";
import { RunningService, until } from "./runningService.ts";

/** Since the beginning. */
export interface TimePasses {
  readonly type: "time";
  readonly atMs: number;
  /** Answer when all before this is done; for the memory, collect the garbage first. */
  readonly asks?: "word" | "memory";
  readonly isLast?: boolean;
}

export interface LivedMinute {
  readonly type: "lived";
  readonly atMs: number;
  readonly bytes: number;
}

const MINUTE_MS = 60_000;
const ANSWER_MS = 60_000;

export class LivedService extends RunningService {
  constructor(script: string) {
    process.env.QM_SERVICE = script;
    super(fileURLToPath(new URL("madeTime.ts", import.meta.url)), madeFolder());
  }

  /** Lives so many minutes with an anchor watch set. Answers the memory in use after each of the `measured` ones. */
  async live(minutes: number, measured: readonly number[] = []): Promise<number[]> {
    await until(() => this.state !== undefined, `the start: ${this.output}`, ANSWER_MS);
    this.command("anchor.drop", { ...BUSY_HOME, radius: 60 });
    const memory: number[] = [];
    let passedMs = 0;
    for (const { atMs, input } of busyBoat(1, minutes * MINUTE_MS, Date.now(), { tickMs: 1000, isAnchored: true })) {
      if (atMs > passedMs) {
        passedMs = atMs;
        if (atMs % MINUTE_MS === 0) await this.pass(atMs, measured, memory);
        else this.tell({ type: "time", atMs });
      }
      this.input(input);
    }
    await this.pass(minutes * MINUTE_MS, measured, memory, true);
    return memory;
  }

  private async pass(atMs: number, measured: readonly number[], memory: number[], isLast = false): Promise<void> {
    const isMeasured = measured.includes(atMs / MINUTE_MS);
    this.toMain.length = 0;
    this.tell({ type: "time", atMs, asks: isMeasured ? "memory" : "word", isLast });
    const answer = () => (this.toMain as { type: string }[]).find(({ type }) => type === "lived");
    await until(() => answer() !== undefined, `minute ${atMs / MINUTE_MS}: ${this.output}`, ANSWER_MS);
    if (isMeasured) memory.push((answer() as LivedMinute).bytes);
  }

  private tell(message: TimePasses): void {
    this.send(message as unknown as MainToService);
  }
}
