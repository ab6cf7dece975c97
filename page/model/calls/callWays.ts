// The ways past the watch core on which signals of a call reach people outside the crew.
import type { CallSignal, SendSignal } from "./callSignal.ts";

export interface CallWay {
  /** Whether this call goes that way. */
  readonly takes: (to: string, signal: CallSignal) => boolean;
  readonly send: SendSignal;
}

export class CallWays {
  private readonly ways: CallWay[] = [];

  add(way: CallWay): void {
    this.ways.push(way);
  }

  readonly send: SendSignal = async (to, signal) => {
    const way = this.ways.find(({ takes }) => takes(to, signal));
    if (!way) throw new Error("nobody carries this call");
    await way.send(to, signal);
  };
}
