// Keeps what happened until a test has waited for it.
import { setTimeout as sleep } from "node:timers/promises";

export class Happened<What = unknown> {
  readonly all: What[] = [];
  readonly tell = (what: What): void => void this.all.push(what);

  /** The next that is wanted. Those before it are forgotten. */
  async next(isWanted: (what: What) => boolean = () => true): Promise<What> {
    for (;;) {
      const what = this.all.shift();
      if (what === undefined) await sleep(20);
      else if (isWanted(what)) return what;
    }
  }
}
