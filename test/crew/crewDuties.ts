// What a crew may do once at a time: one of its devices publishes the boat, and each has one call, which ends for all.
import { isRecord, parseJson } from "../../src/json.ts";
import { QUIET_FRESH_MS } from "../../src/watch/crew/transport/hearing.ts";
import type { MadeClock } from "../made/madeClock.ts";
import type { SeededRandom } from "../made/seededRandom.ts";
import type { SimulatedStep } from "../simulation/world.ts";
import type { WorldDevice } from "./worldDevice.ts";

const SECOND = 1000;
/** After a device came or went. */
const AGREED_MS = 90 * SECOND;
/** What two devices tell so soon after each other has one cause. */
const AT_ONCE_MS = 10 * SECOND;
const RING_MS = 60 * SECOND;
/** A microphone is open so long at most after the other one's call is over: with dark screens both speak seldom. */
const ALONE_MS = QUIET_FRESH_MS;
const LATE_MS = 5 * SECOND;

export interface DutiesParts {
  readonly clock: MadeClock;
  readonly random: SeededRandom;
  readonly devices: readonly WorldDevice[];
  readonly fail: (what: string) => void;
}

export class CrewDuties {
  private readonly parts: DutiesParts;
  private changedM = 0;
  private readonly publishedM = new Map<WorldDevice, number>();
  /** What each device's host plays, since a start of its core. */
  private readonly rings = new Map<WorldDevice, { readonly id: unknown; readonly start: number }>();
  /** Since when the present call of each device rings, or is answered while nobody else is in it. */
  private readonly waits = new Map<WorldDevice, { readonly what: string; readonly sinceM: number }>();

  constructor(parts: DutiesParts) {
    this.parts = parts;
  }

  /** Somebody may have come or gone. */
  changed(): void {
    this.changedM = this.parts.clock.m;
  }

  /** Whoever is called answers, declines or does nothing, and then one of them hangs up. */
  call(caller: WorldDevice, called: WorldDevice): void {
    const { clock, random } = this.parts;
    caller.command("crew.call-start", { members: [called.id] });
    const press = (device: WorldDevice, does: string, afterMs: number) =>
      clock.set(() => {
        const call = device.state?.crew?.call;
        if (call) device.command(`crew.call-${does}`, { id: call.id });
      }, afterMs);
    const afterMs = random.whole(SECOND, 20 * SECOND);
    if (random.chance(0.8)) press(called, random.chance(0.8) ? "answer" : "decline", afterMs);
    if (random.chance(0.8)) press(random.pick([caller, called]), "hangup", afterMs + random.whole(0, 60 * SECOND));
  }

  stepped(device: WorldDevice, { input, out, state }: SimulatedStep): void {
    const answer = input.kind === "fetched" ? parseJson(`${input.body}`) : null;
    if (isRecord(answer) && answer.held === true) this.published(device);
    for (const request of out.requests) {
      if (request.kind !== "ring") continue;
      const id = isRecord(request.call) ? request.call.id : null;
      this.rings.set(device, { id, start: device.restarts });
    }
    const { id: ring = null, start } = this.rings.get(device) ?? {};
    const call = state.crew?.call;
    if (ring !== null && start === device.restarts && (call?.id !== ring || call?.phase !== "ringing")) {
      this.parts.fail(`${device.name} rings for ${ring}, and its call is ${JSON.stringify(call)}`);
    }
  }

  /** The server took the boat's place from it. */
  private published(device: WorldDevice): void {
    const { clock, devices, fail } = this.parts;
    this.publishedM.set(device, clock.m);
    // Where the computer is told another GPS time by each, its positions look old to some, and all may publish at once
    // when they hear one again.
    if (devices.some(({ isComputer }) => isComputer) && devices.some(({ tellsWrongTime }) => tellsWrongTime)) return;
    const quietM = Math.max(
      this.changedM,
      ...devices.map(({ troubleM, end }) => Math.max(troubleM, end.stalledUntilM)),
    );
    const sinceM = Math.max(quietM + AGREED_MS, clock.m - AT_ONCE_MS);
    const other = devices.find((one) => one !== device && (this.publishedM.get(one) ?? 0) >= sinceM);
    if (other?.end.online && device.end.online) fail(`${other.name} and ${device.name} both publish the boat`);
  }

  /** Now and then. */
  check(): void {
    const { clock, devices, fail } = this.parts;
    for (const device of devices) {
      const call = device.state?.crew?.call;
      const isAnswered = call?.phase === "answered";
      const others = devices.filter((one) => one !== device && one.state?.crew?.call?.id === call?.id);
      const isAlone = isAnswered && !others.some((one) => one.state?.crew?.call?.phase === "answered");
      const waits = call && call.phase !== "ended" && (!isAnswered || isAlone);
      if (!device.isRunning || !waits) {
        this.waits.delete(device);
        continue;
      }
      const what = `${call.id} ${isAnswered}`;
      const before = this.waits.get(device);
      // The page hears that the voices of a core that ended are gone, and hangs up.
      const isCut = ({ id, troubleM }: WorldDevice) =>
        id !== device.id && call.members.includes(id) && before && troubleM >= before.sinceM - LATE_MS;
      if (before?.what !== what) this.waits.set(device, { what, sinceM: clock.m });
      else if (isAnswered && devices.some(isCut)) device.command("crew.call-hangup", { id: call.id });
      else if (clock.m - Math.max(before.sinceM, device.troubleM) > (isAnswered ? ALONE_MS : RING_MS) + LATE_MS) {
        fail(`${device.name} ${isAnswered ? "talks to nobody" : "rings on"}: ${JSON.stringify(call)}`);
      }
    }
  }
}
