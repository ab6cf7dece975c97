// Keeps less urgent work waiting while the screen needs the processor or the network.
import type { GateMessage } from "../../src/chart/chartMessages.ts";

export class GateHold {
  private readonly tell: (held: boolean) => void;
  private holders = 0;
  private free: Promise<void> | undefined;
  private release: () => void = () => undefined;

  /** `tell` hears of every change. */
  constructor(tell: (held: boolean) => void) {
    this.tell = tell;
  }

  get held(): boolean {
    return this.holders > 0;
  }

  hold(on: boolean): void {
    this.holders += on ? 1 : -1;
    if (on && this.holders === 1) this.tell(true);
    if (on || this.holders > 0) return;
    this.tell(false);
    this.free = undefined;
    this.release();
  }

  /** Nothing when nobody holds the gate. */
  wait(): Promise<void> | undefined {
    if (!this.held) return undefined;
    this.free ??= new Promise((resolve) => {
      this.release = resolve;
    });
    return this.free;
  }
}

/** Both gates of the chart worker, told to the relief host as soon as there is one. */
export class ChartGates {
  readonly cores: GateHold = new GateHold((held) =>
    this.port?.postMessage({ gate: "cores", held } satisfies GateMessage),
  );
  readonly link: GateHold = new GateHold((held) =>
    this.port?.postMessage({ gate: "link", held } satisfies GateMessage),
  );
  private port: Pick<MessagePort, "postMessage"> | undefined;

  join(port: Pick<MessagePort, "postMessage">): void {
    this.port = port;
    for (const gate of ["cores", "link"] as const) {
      port.postMessage({ gate, held: this[gate].held } satisfies GateMessage);
    }
  }
}
