// The handle over a link: the link sends what the page says, and tells here what the core's host says.
import type { LeftWatch, PageToCore } from "../../src/coreHost/hostMessages.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { PageCommand } from "../../src/watch/pageCommand.ts";
import type { CoreOutput, WatchState } from "../../src/watch/watchState.ts";
import { mergeWatchState } from "../../src/watch/watchStateChanges.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";
import type { CoreHandle, CorePlace, CoreStanding, HostEvent } from "./coreHandle.ts";

export class LinkedCore implements CoreHandle {
  readonly where: CorePlace;
  private readonly send: (message: PageToCore) => void;
  private readonly states = new Listeners<WatchState>();
  private readonly outputs = new Listeners<CoreOutput>();
  private readonly events = new Listeners<HostEvent>();
  private readonly standings = new Listeners<CoreStanding>();
  /** What a core in this page would leave to the next one; nothing before it has said so. */
  left: LeftWatch | undefined;
  private stands: CoreStanding = { state: "starting" };
  /** The last output, with the whole state. */
  private last: CoreOutput | undefined;
  /** The state that is shown: the core's, or what stands in for it while it is silent. */
  private shown: WatchState | undefined;

  constructor(where: CorePlace, send: (message: PageToCore) => void) {
    this.where = where;
    this.send = send;
  }

  get isKept(): boolean {
    return this.left?.snapshot === undefined;
  }

  get standing(): CoreStanding {
    return this.stands;
  }

  get watchState(): WatchState | undefined {
    return this.shown;
  }

  command(command: PageCommand): void {
    this.input({ kind: "command", cmd: { ...command } });
  }

  input(input: CoreInput): void {
    this.send({ type: "input", input });
  }

  onWatchState(hear: (state: WatchState) => void): Release {
    const release = this.states.add(hear);
    let isReleased = false;
    // Not within this call: whoever wants one state alone has nothing to release yet.
    queueMicrotask(() => {
      if (!isReleased && this.shown !== undefined) hear(withoutEvents(this.shown));
    });
    return () => {
      isReleased = true;
      release();
    };
  }

  onHost(hear: (output: CoreOutput) => void): Release {
    return this.outputs.add(hear);
  }

  onEvent(hear: (event: HostEvent) => void): Release {
    return this.events.add(hear);
  }

  onStanding(hear: (standing: CoreStanding) => void): Release {
    return this.standings.add(hear);
  }

  /** An output of the core, whose state may hold only what changed. Answers it with the whole state. */
  heard(output: CoreOutput): CoreOutput {
    const whole = { ...output, state: mergeWatchState(this.last?.state, output.state) };
    this.last = whole;
    this.shown = whole.state;
    this.stand({ state: "running" });
    this.present(whole);
    for (const { kind, name, reason } of output.requests) {
      if (kind === "event" && typeof name === "string") this.raised(name, reason);
    }
    return whole;
  }

  /** The core or its host has an event for the page. */
  raised(kind: string, reason: unknown): void {
    this.events.tell({ kind, reason: typeof reason === "string" ? reason : "", time: Date.now() });
  }

  /** Shows an output without taking it for the core's last word. */
  present(output: CoreOutput): void {
    this.shown = output.state;
    this.states.tell(output.state);
    this.outputs.tell(output);
  }

  stand(standing: CoreStanding): void {
    const mayDiffer = standing.state === "failed" || (standing.state === "starting" && standing.silentS !== undefined);
    if (standing.state === this.stands.state && !mayDiffer) return;
    this.stands = standing;
    this.standings.tell(standing);
  }
}

function withoutEvents(state: WatchState): WatchState {
  if (state.drag?.events === undefined) return state;
  const { events: _events, ...drag } = state.drag;
  return { ...state, drag };
}
