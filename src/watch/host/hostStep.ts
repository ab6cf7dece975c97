// One step of the core with the host's calls around it.
import type { CoreInput } from "../input.ts";
import type { CoreOutput, WatchCore } from "../watchState.ts";
import { HostCalls, type HostCallsState } from "./calls.ts";

/**
 * Keeps the HostCalls state beside the core's, so snapshot() covers only the calls and the core
 * must be saved elsewhere.
 */
export class HostStep {
  private readonly calls = new HostCalls();
  private readonly core: WatchCore;
  private readonly enqueue: (input: CoreInput) => void;

  constructor(core: WatchCore, enqueue: (input: CoreInput) => void) {
    this.core = core;
    this.enqueue = enqueue;
  }

  step(input: CoreInput): CoreOutput {
    const { calls } = this;
    const out = this.core.step(calls.input(input));
    const { crew, calls: serverCalls } = out.state;
    // Undefined means that the state has no crew part at all, null that it has one without a call.
    const crewCall = crew === undefined ? undefined : (crew.call ?? null);
    const requests = calls.present(out.requests, out.sound, crewCall, serverCalls);
    // Queued as an input of its own rather than stepped here, so that steps do not nest.
    if (calls.takeRepower()) this.enqueue({ kind: "command", cmd: { type: "call.power" } });
    return { ...out, requests };
  }

  snapshot(): { calls: HostCallsState } {
    return { calls: this.calls.save() };
  }

  restore({ calls }: { calls: HostCallsState }): void {
    this.calls.restore(calls);
  }
}
