// A night at anchor, watched by the boat's GPS or this device's own: the boat may drag, and someone presses buttons.
import { distanceM, localDestination } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { fmtLen0 } from "../../../src/units.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import type { DragHold } from "../../../src/watch/anchor/dragSnapshot.ts";
import type { Invariant, Scenario, SimulatedStep, World } from "../world.ts";

/** Positions come once a second, may be as late as a sentence's delay, and a fast boat moves on meanwhile. */
const EDGE_M = 10;
/** A position may reach the core this long after it was observed, or after a process was down. */
const LATE_MS = 40_000;
/** After faults the boat's position must be back by then. */
const BACK_MS = 20_000;
/** By then the boat's position is there again, whatever went wrong with it. */
const SEEN_MS = 45_000;
/** The confirm time, two readings and their delay. */
const TOLD_MS = 6_000;
/** The siren lasts for two minutes, less what a step may come early. */
const SIREN_MS = 119_000;
/** A step that comes so late finds a device that slept. */
const SLEPT_MS = 10_000;
/** A Silence lasts until she has been inside for a minute, which some positions may have missed. */
const RETURNED_MS = 40_000;

/** What the watch's notification says once positions have failed for so long, some seconds of delay included. */
const BLIND: Readonly<Record<string, { readonly afterMs: number; readonly line: RegExp }>> = {
  "boat none": { afterMs: 52_000, line: /No position from Boat GPS/ },
  "self none": { afterMs: 62_000, line: /No GPS position/ },
  "self stuck": { afterMs: 66_000, line: /is stuck|has not moved/ },
  // One that also says that she moves is refused: then no position comes.
  // One that was no position at all for a while begins to repeat itself only then.
  "boat stuck": { afterMs: 370_000, line: /Boat GPS has not moved|No position from Boat GPS|stopped checking/ },
};
/** What it says by then of a GPS that speaks in place of the boat's own. */
const GUESS = { afterMs: 10_000, line: /^The boat’s own GPS is silent/m };
/** By then one warning has sounded. */
const WARNED_MS = { boat: 190_000, self: 125_000 };

/** A core that was gone for longer tells again what lasts. */
const AT_ONCE_MS = 15_000;

const CHANGES_A_WATCH = new Set(["anchor.drop", "anchor.raise", "anchor.alarm"]);

const dragOf = ({ state }: SimulatedStep) => state.drag;

export const anchorWatch: Scenario = {
  name: "anchor watch",
  start(world) {
    const { clock, random, boat } = world;
    const watch = new WatchedBoat(world);
    const source = { kind: random.pick(["boat", "boat", "self"]) };
    const locate = () => {
      const seen = world.reception.ownSeen();
      if (seen) {
        world.hear({ kind: "fix", source: "gps", lat: seen.lat, lon: seen.lon, acc: 5, fixTime: clock.now() });
      }
      clock.set(locate, 1000);
    };
    if (source.kind === "self") locate();
    const isAtEdge = random.chance(0.2);
    const drop = () => {
      const here = boat.at(clock.m);
      const radius = random.pick([15, 35, 80, 140]);
      const offM = isAtEdge ? radius + random.between(-3, 3) : 0;
      const { lat, lon } = localDestination(here.lat, here.lon, offM, random.between(0, 360));
      const command = { type: "anchor.drop", lat, lon, radius, source };
      if (!world.command(command)) clock.set(drop, 1000);
    };
    const press = () => {
      const type = random.pick(["anchor.silence", "anchor.silence", "anchor.silence", "anchor.raise"]);
      if (world.command({ type }) && type === "anchor.raise") clock.set(drop, random.whole(0, 20_000));
      clock.set(press, random.whole(5000, 300_000));
    };
    /** Who is woken at the circle's edge. */
    const silence = () => {
      if (watch.sounds) world.command({ type: "anchor.silence" });
      clock.set(silence, 8000);
    };
    if (isAtEdge) silence();
    const switchAlarm = (on: boolean) => {
      if (!world.command({ type: "anchor.alarm", on })) clock.set(() => switchAlarm(on), 1000);
      else if (!on) clock.set(() => switchAlarm(true), random.whole(5000, 60_000));
    };
    if (random.chance(0.2)) clock.set(() => switchAlarm(false), random.whole(20_000, random.pick([120_000, 500_000])));
    clock.set(drop, random.whole(0, 20_000));
    clock.set(press, random.whole(5000, 300_000));
    return {
      invariants: [
        watch.toldOfADrag(),
        watch.toldForLong(),
        watch.toldAwake(),
        watch.neverToldForNothing(),
        watch.outlivesRestarts(),
        watch.staysSilenced(),
        watch.toldOfNoPosition(),
      ],
    };
  },
};

/** What of a drag's alarm the crew does not get; null where they hear and read of a danger. */
export function unheard({ out: { alarm, sound } }: SimulatedStep): string | null {
  // A shoal under the boat is told first.
  const tone = alarm?.kind === "drag" ? "siren" : "depth";
  if (!alarm?.title || !alarm.body) return "no alarm to read";
  return sound?.tone === tone && sound.level > 0 ? null : `no ${tone}`;
}

/** Where the watch is, how large, and whether its alarm is on. */
function watchOf(step: SimulatedStep): string | null {
  const { anchor, circle, radius, alarmOff = false } = dragOf(step) ?? {};
  return anchor ? JSON.stringify({ anchor, circle, radius, alarmOff }) : null;
}

/** The truth about the boat and the circle that the core shows, second by second. */
class WatchedBoat {
  private drag: DragView | undefined;
  /** Since when she has lain clearly outside, and when she was last near the edge or beyond it. */
  private outsideSinceM: number | null = null;
  private lastOutsideM = Number.NEGATIVE_INFINITY;
  /** When she was last at the edge or beyond it. */
  private lastAtEdgeM = Number.NEGATIVE_INFINITY;
  /** The watch that the page was told of, and that nobody has changed since. */
  private acknowledged: string | null = null;
  private readonly world: World;

  constructor(world: World) {
    this.world = world;
    const look = () => {
      this.look();
      world.clock.set(look, 500);
    };
    look();
  }

  get sounds(): boolean {
    return this.drag?.dragging ?? false;
  }

  private look(): void {
    const { clock, boat } = this.world;
    const circle = this.drag?.circle;
    const beyondM = circle && this.drag ? distanceM(circle, boat.at(clock.m)) - this.drag.radius : -EDGE_M;
    if (beyondM > -EDGE_M) this.lastOutsideM = clock.m;
    if (beyondM > -1) this.lastAtEdgeM = clock.m;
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
        const isElsewhere = before?.lat !== circle?.lat || before?.lon !== circle?.lon;
        // A receiver whose clock is set right while this device sleeps is heard as late for a while.
        const isBlind = this.drag?.source.kind === "boat" && !step.state.instruments?.position && calmMs() < SEEN_MS;
        if (isElsewhere || isBlind || this.drag?.alarmOff) this.outsideSinceM = null;
        if (this.outsideSinceM === null || calmMs() < BACK_MS || !this.drag) return;
        const outsideMs = clock.m - this.outsideSinceM;
        if (outsideMs <= TOLD_MS || this.drag.silenced) return;
        const silent = unheard(step);
        // The watch may go by a receiver that stands still; another one aboard then shows that one of them is wrong.
        const apart = t("core.gpsApart", { distance: fmtLen0(this.drag.radius) });
        if (silent === null || step.out.watchLine.includes(apart)) return;
        const judged = `judged ${this.drag.distance.toFixed(0)} m`;
        throw new Error(`she has been outside for ${outsideMs} ms, ${judged}, and there is ${silent}`);
      },
    };
  }

  /** Only a Silence ends the siren of a boat outside before its time. */
  toldForLong(): Invariant {
    const { clock, calmMs } = this.world;
    let sinceM: number | null = null;
    let heldAt: number | null = null;
    return {
      name: "a siren is heard for two minutes, or until a Silence",
      afterStep: (step) => {
        const { dragging = false, silenced = null } = dragOf(step) ?? {};
        const isHeldAnew = silenced !== null && silenced.at !== heldAt;
        const soundedMs = sinceM === null ? 0 : clock.m - sinceM;
        heldAt = silenced?.at ?? null;
        sinceM = dragging ? (sinceM ?? clock.m) : null;
        // A siren that began before a fault may have sounded for longer than this run of the core knows.
        if (!isHeldAnew || calmMs() < soundedMs + BACK_MS || step.input.cmd?.type === "anchor.silence") return;
        if (soundedMs < SIREN_MS) throw new Error(`it fell silent after ${soundedMs} ms`);
      },
      restarted: () => {
        sinceM = null;
      },
    };
  }

  /** Whatever goes wrong meanwhile. */
  toldAwake(): Invariant {
    let heardMs = 0;
    let lastM = 0;
    let sounded = false;
    return {
      name: "a siren that stands down was heard for two minutes by somebody beside a device that was awake",
      afterStep: ({ state, input }) => {
        const { dragging = false, silenced = null } = state.drag ?? {};
        const m = state.lastMonotonicMs;
        const passedMs = m - lastM;
        lastM = m;
        heardMs = sounded && passedMs >= 0 && passedMs <= SLEPT_MS ? heardMs + passedMs : 0;
        const hasStoodDown = sounded && !dragging && silenced?.stoodDown === true;
        sounded = dragging;
        // One that began again right before a restart may go on from its record.
        if (hasStoodDown && input.kind !== "command" && heardMs < SIREN_MS - SLEPT_MS) {
          throw new Error(`it stood down after ${heardMs} ms`);
        }
      },
    };
  }

  neverToldForNothing(): Invariant {
    const { clock, reception } = this.world;
    let sounded: boolean | undefined;
    /** Whoever changed the watch while the GPS told a wrong place was awake, and heard of it at once. */
    let changedM = Number.NEGATIVE_INFINITY;
    return {
      name: "a boat in her circle is left in peace",
      afterStep: (step) => {
        const sounds = dragOf(step)?.dragging ?? false;
        this.look();
        if (CHANGES_A_WATCH.has(step.input.cmd?.type ?? "")) changedM = clock.m;
        // Nobody can tell a stuck position from a true one at once.
        const isKnown = reception.kind === "good" || (reception.kind !== "stuck" && changedM < reception.sinceM);
        // What speaks in place of the boat's own GPS may wake her crew, where nothing better tells.
        const isGuess = reception.newAddress !== null && step.state.instruments?.position !== undefined;
        const insideMs = isKnown && !isGuess ? clock.m - this.lastOutsideM : 0;
        if (sounds && sounded === false && insideMs > LATE_MS) throw new Error("the siren sounds");
        sounded = sounds;
      },
      restarted: () => {
        sounded = undefined;
      },
    };
  }

  outlivesRestarts(): Invariant {
    let latest: string | null = null;
    return {
      name: "a watch that was acknowledged outlives the process: its place, radius and alarm",
      released: (step, isKept) => {
        // An output may be acted on when later steps have long gone on.
        const watch = watchOf(step);
        if (isKept && this.world.calmMs() > 1000 && watch === latest) this.acknowledged = watch;
      },
      afterStep: (step) => {
        latest = watchOf(step);
        if (CHANGES_A_WATCH.has(step.input.cmd?.type ?? "")) this.acknowledged = null;
        const { acknowledged } = this;
        if (acknowledged && latest !== acknowledged) throw new Error(`it was ${acknowledged} and is ${latest}`);
      },
    };
  }

  staysSilenced(): Invariant {
    const { clock, boat, reception } = this.world;
    let held: DragHold | null = null;
    let latest: DragHold | null = null;
    /** Where the device had her when it fell asleep: it may say so as it wakes. */
    let hadGoneOn = false;
    return {
      name: "a drag that was silenced stays so, also after a restart",
      released: (step, isKept) => {
        // An output may be acted on when later steps have long gone on.
        const silenced = dragOf(step)?.silenced;
        if (isKept && silenced && silenced.at === latest?.at) held = silenced;
      },
      afterStep: (step) => {
        const drag = dragOf(step);
        latest = drag?.silenced ?? null;
        if (held === null || !drag?.circle || reception.kind !== "good" || step.input.cmd?.type.startsWith("anchor.")) {
          held = null;
          return;
        }
        const distance = distanceM(drag.circle, boat.at(clock.m));
        const hasReturned = clock.m - this.lastAtEdgeM > RETURNED_MS;
        const hasGoneOn = distance > held.distance + drag.radius / 2 - EDGE_M;
        // Whoever came that much nearer, and near the anchor, needs no minute there: from then on it holds nothing.
        const hasLeft = distance < Math.min(held.distance - 2 * drag.radius + EDGE_M, drag.radius / 2);
        if (hasReturned || hasLeft || hasGoneOn || hadGoneOn) held = null;
        else if (drag.dragging) throw new Error(`held at ${held.distance} m, and the siren sounds at ${distance} m`);
        hadGoneOn = hasGoneOn;
      },
    };
  }

  /** Nothing but the GPS is out of order then. */
  toldOfNoPosition(): Invariant {
    const { clock, reception } = this.world;
    let watched = "";
    let sinceM = 0;
    let armed = "";
    /** The anchor was set while the boat's own GPS told nothing. */
    let isSetBlind = false;
    /** Each reason is one of its own: its words, whatever the figures in them. */
    let warnings: string[] = [];
    /** A Silence answered one that was shown. A core that is back at once tells it no second time. */
    let isAnswered = false;
    let shown: string | undefined;
    let steppedM = 0;
    /** Until then the line told of whatever spoke in place of the boat's own GPS. */
    let guessToldM = 0;
    return {
      name: "a watch without positions says so, and warns once",
      afterStep: ({ input, state, out }) => {
        const drag = state.drag;
        isAnswered ||= input.cmd?.type === "anchor.silence" && shown === "anchor-stall";
        shown = out.alarm?.kind;
        steppedM = clock.m;
        if (input.cmd?.type === "anchor.drop") isSetBlind = reception.kind === "none";
        const isWatching = drag?.anchor && !drag.alarmOff;
        const received = drag?.source.kind === "self" ? reception.ownKind : reception.kind;
        const watch = isWatching ? `${drag.source.kind} ${received} ${drag.anchor?.time}` : "";
        if (watch !== watched) {
          watched = watch;
          sinceM = clock.m;
          guessToldM = clock.m;
          warnings = [];
          isAnswered = false;
        }
        // A stop of the watches is told anew when another of them is armed.
        if (JSON.stringify(state.armed) !== armed) {
          armed = JSON.stringify(state.armed);
          warnings = [];
        }
        if (!isWatching || received === "good") return;
        const { position } = state.instruments ?? {};
        const isGuess = drag.source.kind === "boat" && reception.newAddress !== null && position !== undefined;
        if (!isGuess || GUESS.line.test(out.watchLine)) guessToldM = clock.m;
        // Blind is who hears nobody.
        if (isGuess) sinceM = clock.m;
        // Another boat's on the network was the one that its user saw then.
        if (isSetBlind && position) return;
        if (clock.m - guessToldM > GUESS.afterMs) {
          throw new Error(`another GPS speaks, and the line is "${out.watchLine}"`);
        }
        if (out.sound && out.alarm?.kind === "anchor-stall") {
          const reason = `${out.alarm.title}: ${out.alarm.body}`.replace(/\d+/g, "…");
          if (warnings.includes(reason)) throw new Error(`the chime has rung again: ${reason}`);
          warnings.push(reason);
        }
        const blindMs = clock.m - sinceM;
        const { kind } = drag.source;
        const told = BLIND[`${kind} ${received}`];
        if (told && blindMs > told.afterMs && !told.line.test(out.watchLine)) {
          throw new Error(`after ${blindMs} ms the line is "${out.watchLine}"`);
        }
        const warnedMs = kind === "device" ? null : WARNED_MS[kind];
        const isOwed = received === "none" && warnedMs !== null && blindMs > warnedMs;
        if (isOwed && warnings.length === 0 && !isAnswered && out.alarm === null)
          throw new Error(`no warning after ${blindMs} ms`);
      },
      // What lasts is told again after a new start.
      restarted: () => {
        if (clock.m - steppedM > AT_ONCE_MS) isAnswered = false;
        sinceM = clock.m;
        warnings = [];
      },
    };
  }
}
