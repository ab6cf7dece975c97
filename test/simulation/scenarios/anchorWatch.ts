// A night at anchor, watched by the boat's GPS or this device's own: the boat may drag, and someone presses buttons.
import { distanceM } from "../../../src/geo.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import type { DragHold } from "../../../src/watch/anchor/dragSnapshot.ts";
import type { Invariant, Scenario, SimulatedStep, World } from "../world.ts";

/** Positions come once a second, may be as late as a sentence's delay, and a fast boat moves on meanwhile. */
const EDGE_M = 10;
/** A position may reach the core this long after it was observed, or after a process was down. */
const LATE_MS = 40_000;
/** After faults the boat's position must be back by then. */
const BACK_MS = 20_000;
/** The confirm time, two readings and their delay. */
const TOLD_MS = 6_000;

/** What the watch's notification says once positions have failed for so long, some seconds of delay included. */
const BLIND: Readonly<Record<string, { readonly afterMs: number; readonly line: RegExp }>> = {
  "boat none": { afterMs: 52_000, line: /No position from Boat GPS/ },
  "self none": { afterMs: 62_000, line: /No GPS position/ },
  "self stuck": { afterMs: 66_000, line: /is stuck|has not moved/ },
  // One that also says that she moves is refused: then no position comes.
  "boat stuck": { afterMs: 310_000, line: /Boat GPS has not moved|No position from Boat GPS|stopped checking/ },
};
/** By then one warning has sounded. */
const WARNED_MS = { boat: 190_000, self: 125_000 };

const dragOf = ({ state }: SimulatedStep) => state.drag;

export const anchorWatch: Scenario = {
  name: "anchor watch",
  start(world) {
    const { clock, random, boat } = world;
    const watch = new WatchedBoat(world);
    const source = { kind: random.pick(["boat", "boat", "self"]) };
    const locate = () => {
      const seen = world.reception.seen();
      if (seen) {
        world.hear({ kind: "fix", source: "gps", lat: seen.lat, lon: seen.lon, acc: 5, fixTime: clock.now() });
      }
      clock.set(locate, 1000);
    };
    if (source.kind === "self") locate();
    const drop = () => {
      const { lat, lon } = boat.at(clock.m);
      const radius = random.pick([15, 35, 80, 140]);
      const command = { type: "anchor.drop", lat, lon, radius, source };
      if (!world.command(command)) clock.set(drop, 1000);
    };
    const press = () => {
      const type = random.pick(["anchor.silence", "anchor.silence", "anchor.silence", "anchor.raise"]);
      if (world.command({ type }) && type === "anchor.raise") clock.set(drop, random.whole(0, 20_000));
      clock.set(press, random.whole(5000, 300_000));
    };
    clock.set(drop, random.whole(0, 20_000));
    clock.set(press, random.whole(5000, 300_000));
    return {
      invariants: [
        watch.toldOfADrag(),
        watch.neverToldForNothing(),
        watch.outlivesRestarts(),
        watch.staysSilenced(),
        watch.toldOfNoPosition(),
      ],
    };
  },
};

/** The truth about the boat and the circle that the core shows, second by second. */
class WatchedBoat {
  private drag: DragView | undefined;
  /** Since when she has lain clearly outside, and when she was last near the edge or beyond it. */
  private outsideSinceM: number | null = null;
  private lastOutsideM = Number.NEGATIVE_INFINITY;
  /** The anchor that the page was told of, and that nobody has changed since. */
  private acknowledged: DragView["anchor"] = null;
  private readonly world: World;

  constructor(world: World) {
    this.world = world;
    const look = () => {
      this.look();
      world.clock.set(look, 500);
    };
    look();
  }

  private look(): void {
    const { clock, boat } = this.world;
    const circle = this.drag?.circle;
    const beyondM = circle && this.drag ? distanceM(circle, boat.at(clock.m)) - this.drag.radius : -EDGE_M;
    if (beyondM > -EDGE_M) this.lastOutsideM = clock.m;
    this.outsideSinceM = beyondM > EDGE_M ? (this.outsideSinceM ?? clock.m) : null;
  }

  toldOfADrag(): Invariant {
    const { clock, calmMs } = this.world;
    return {
      name: "a boat that drags is told",
      afterStep: (step) => {
        const before = this.drag?.circle;
        this.drag = dragOf(step);
        const circle = this.drag?.circle;
        if (before?.lat !== circle?.lat || before?.lon !== circle?.lon) this.outsideSinceM = null;
        if (this.outsideSinceM === null || calmMs() < BACK_MS || !this.drag || this.drag.alarmOff) return;
        const outsideMs = clock.m - this.outsideSinceM;
        if (outsideMs > TOLD_MS && !this.drag.dragging && !this.drag.silenced) {
          throw new Error(`she has been outside for ${outsideMs} ms, judged ${this.drag.distance.toFixed(0)} m`);
        }
      },
    };
  }

  neverToldForNothing(): Invariant {
    const { clock, reception } = this.world;
    let sounded: boolean | undefined;
    return {
      name: "a boat in her circle is left in peace",
      afterStep: (step) => {
        const sounds = dragOf(step)?.dragging ?? false;
        this.look();
        // Nobody can tell a stuck position from a true one at once.
        const insideMs = reception.kind === "good" ? clock.m - this.lastOutsideM : 0;
        if (sounds && sounded === false && insideMs > LATE_MS) throw new Error("the siren sounds");
        sounded = sounds;
      },
      restarted: () => {
        sounded = undefined;
      },
    };
  }

  outlivesRestarts(): Invariant {
    return {
      name: "an anchor that was acknowledged outlives the process",
      released: (step) => {
        if (this.world.calmMs() > 1000) this.acknowledged = dragOf(step)?.anchor ?? null;
      },
      afterStep: (step) => {
        const type = step.input.cmd?.type;
        if (type === "anchor.drop" || type === "anchor.raise") this.acknowledged = null;
        const { acknowledged } = this;
        const anchor = dragOf(step)?.anchor ?? null;
        if (acknowledged && anchor?.time !== acknowledged.time) throw new Error(`it is ${JSON.stringify(anchor)}`);
      },
    };
  }

  staysSilenced(): Invariant {
    const { clock, boat, reception } = this.world;
    let held: DragHold | null = null;
    let latest: DragHold | null = null;
    return {
      name: "a drag that was silenced stays so, also after a restart",
      released: (step) => {
        // An output may be acted on when later steps have long gone on.
        const silenced = dragOf(step)?.silenced;
        if (silenced && silenced.at === latest?.at) held = silenced;
      },
      afterStep: (step) => {
        const drag = dragOf(step);
        latest = drag?.silenced ?? null;
        if (held === null || !drag?.circle || reception.kind !== "good" || step.input.cmd?.type.startsWith("anchor.")) {
          held = null;
          return;
        }
        const distance = distanceM(drag.circle, boat.at(clock.m));
        const hasReturned = distance < drag.radius + EDGE_M;
        const hasGoneOn = distance > held.distance + drag.radius / 2 - EDGE_M;
        if (hasReturned || hasGoneOn) held = null;
        else if (drag.dragging) throw new Error(`held at ${held.distance} m, and the siren sounds at ${distance} m`);
      },
    };
  }

  /** Nothing but the GPS is out of order then. */
  toldOfNoPosition(): Invariant {
    const { clock, reception } = this.world;
    let watched = "";
    let sinceM = 0;
    let armed = "";
    let warnings = 0;
    return {
      name: "a watch without positions says so, and warns once",
      afterStep: ({ state, out }) => {
        const drag = state.drag;
        const isWatching = drag?.anchor && !drag.alarmOff;
        const watch = isWatching ? `${drag.source.kind} ${reception.kind} ${drag.anchor?.time}` : "";
        if (watch !== watched) {
          watched = watch;
          sinceM = clock.m;
          warnings = 0;
        }
        // A stop of the watches is told anew when another of them is armed.
        if (JSON.stringify(state.armed) !== armed) {
          armed = JSON.stringify(state.armed);
          warnings = 0;
        }
        if (!isWatching || reception.kind === "good") return;
        if (out.sound && out.alarm?.kind === "anchor-stall") warnings += 1;
        if (warnings > 1) throw new Error(`the chime has rung ${warnings} times`);
        const blindMs = clock.m - sinceM;
        const { kind } = drag.source;
        const told = BLIND[`${kind} ${reception.kind}`];
        if (told && blindMs > told.afterMs && !told.line.test(out.watchLine)) {
          throw new Error(`after ${blindMs} ms the line is "${out.watchLine}"`);
        }
        const warnedMs = kind === "device" ? null : WARNED_MS[kind];
        const isOwed = reception.kind === "none" && warnedMs !== null && blindMs > warnedMs;
        if (isOwed && warnings === 0 && out.alarm === null) throw new Error(`no warning after ${blindMs} ms`);
      },
    };
  }
}
