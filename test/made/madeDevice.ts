// A device that runs the whole core behind the host shell on a made-up clock. What it stores survives it.
import { create } from "../../src/watch/core/idleWatchCore.ts";
import { HostShell } from "../../src/watch/host/shell/hostShell.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreLogRow, CoreRequest } from "../../src/watch/request.ts";
import type { CoreOutput, WatchState } from "../../src/watch/watchState.ts";
import { mergeWatchState } from "../../src/watch/watchStateChanges.ts";
import type { MadeClock } from "./madeClock.ts";

/** What a device is given beside its clock. Without it, it has no network, and its random bytes are all 0. */
export interface MadeSurroundings {
  readonly random?: (count: number) => Uint8Array;
  /** Carries out a request. */
  readonly perform?: (request: CoreRequest) => void;
}

export class MadeDevice {
  readonly log: CoreLogRow[] = [];
  readonly requests: CoreRequest[] = [];
  /** Every alarm that began to sound, by kind and title. */
  readonly alarms: string[] = [];
  /** What was said aloud before an alarm's tone. */
  readonly said: string[] = [];
  state: WatchState | undefined;
  out: CoreOutput;
  private readonly clock: MadeClock;
  private readonly store: Map<string, string>;
  private readonly core: ReturnType<typeof create>;
  private readonly shell: HostShell;
  private readonly around: MadeSurroundings;
  private draining = false;
  /** The last snapshot that the core asked to keep. */
  private kept: string;

  constructor(
    clock: MadeClock,
    saved: unknown = null,
    store = new Map<string, string>(),
    around: MadeSurroundings = {},
  ) {
    this.clock = clock;
    this.store = store;
    this.around = around;
    this.kept = JSON.stringify(saved);
    this.core = create({}, saved, {
      kvGet: (key) => store.get(key),
      kvPut: (key, value) => {
        if (typeof value === "string") store.set(key, value);
        else store.delete(key);
        return true;
      },
      random: around.random ?? ((count) => new Uint8Array(count)),
    });
    this.shell = new HostShell({ core: this.core, clock, timers: clock, queued: () => this.drain() });
    const { out } = this.shell.start();
    this.out = out;
    this.settle(out);
  }

  receive(input: CoreInput): void {
    this.shell.receive(input);
  }

  command(type: string, fields: object = {}): void {
    this.receive({ kind: "command", cmd: { type, ...fields } });
  }

  /** Killed: it does nothing any more. */
  end(): void {
    this.draining = true;
  }

  /** Killed and started again with what its host kept. */
  restart(): MadeDevice {
    this.end();
    return new MadeDevice(this.clock, JSON.parse(this.kept), this.store, this.around);
  }

  private drain(): void {
    if (this.draining) return;
    this.draining = true;
    for (let step = this.shell.next(); step !== undefined; step = this.shell.next()) this.settle(step.out);
    this.draining = false;
  }

  private settle(out: CoreOutput): void {
    const { alarm, sound } = out;
    if (alarm && sound && (alarm.title !== this.out.alarm?.title || !this.out.sound))
      this.alarms.push(`${alarm.kind}: ${alarm.title}`);
    if (sound?.speech && sound.speech.id !== this.out.sound?.speech?.id) this.said.push(sound.speech.text);
    this.out = out;
    if (out.persist !== false) this.kept = JSON.stringify(this.core.snapshot());
    this.state = mergeWatchState(this.state, out.state);
    this.log.push(...out.log);
    this.requests.push(...out.requests);
    this.shell.settle(0);
    for (const request of out.requests) this.around.perform?.(request);
  }

  /** The time of the last step, monotonic, while the boat drags. */
  get sirenM(): number | undefined {
    const { drag, lastMonotonicMs } = this.state ?? {};
    return drag && "dragging" in drag && drag.dragging === true ? lastMonotonicMs : undefined;
  }
}
