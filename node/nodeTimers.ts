// Timers that end together.
import type { HostTimers } from "../src/watch/host/shell/hostClock.ts";

/**
 * Ids count up from 1 and are not used again, so a late clear cannot hit a newer timer.
 */
export class NodeTimers implements HostTimers {
  private readonly running = new Map<number, NodeJS.Timeout>();
  private lastId = 0;
  private isClosed = false;

  set(run: () => void, delayMs: number): number | undefined {
    if (this.isClosed) return undefined;
    this.lastId += 1;
    const id = this.lastId;
    const fire = () => {
      // Forgotten before run is called, so the map holds just timers still to come, also when run
      // throws.
      this.running.delete(id);
      run();
    };
    this.running.set(id, setTimeout(fire, delayMs));
    return id;
  }

  clear(id: number): void {
    // An id that has fired finds nothing here, and clearTimeout ignores undefined.
    clearTimeout(this.running.get(id));
    this.running.delete(id);
  }

  /** None fires any more, and none can be set. */
  close(): void {
    this.isClosed = true;
    for (const id of [...this.running.keys()]) this.clear(id);
  }
}
