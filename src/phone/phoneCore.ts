// The watch core of a phone, with the phone's call service around each of its steps.
import type { CoreInput } from "../watch/input.ts";
import type { CoreOutput, CoreSnapshot, WatchCore } from "../watch/watchState.ts";
import { SystemCalls } from "./systemCalls.ts";

export class PhoneCore implements WatchCore {
  readonly calls = new SystemCalls();
  private readonly core: WatchCore;
  private readonly enqueue: (input: CoreInput) => void;

  constructor(core: WatchCore, enqueue: (input: CoreInput) => void) {
    this.core = core;
    this.enqueue = enqueue;
  }

  /**
   * The calls see the input before the core does and the requests after it, so a system answer
   * reaches the core as the command that replaced it.
   */
  step(input: CoreInput): CoreOutput {
    const { calls } = this;
    const out = this.core.step(calls.input(input));
    const { crew, calls: serverCalls } = out.state;
    // A state without a crew section passes `undefined`, which leaves the followed call alone; a
    // crew section without a call passes null, which drops it.
    const crewCall = crew === undefined ? undefined : (crew.call ?? null);
    const requests = calls.present(out.requests, out.sound, crewCall, serverCalls);
    // Queued as an input of its own: on its step, `calls.input` swaps it for the stored power
    // record.
    if (calls.takeRepower()) this.enqueue({ kind: "command", cmd: { type: "call.power" } });
    return { ...out, requests };
  }

  snapshot(): CoreSnapshot {
    return this.core.snapshot();
  }
}
