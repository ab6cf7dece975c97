// Tries every order of what a crew does with its anchor, the shortest first, and each state once.
import { createHash } from "node:crypto";
import { AnchorCrew, type CrewDevice, type Hearing, NAMES } from "./anchorCrew.ts";
import { copyOf } from "./copyOf.ts";

export interface OrderSearch {
  /** What the clock of each device is ahead by, ms. */
  readonly offsMs: readonly number[];
  /** How many things happen. */
  readonly events: number;
  /** After each number of events. */
  readonly told?: (line: string) => void;
}

export interface FoundFault {
  readonly fault: string;
  /** The shortest way to it, by the numbers of its events. */
  readonly way: readonly number[];
}

/**
 * Both callbacks get the whole crew. `does` changes it in place, so a caller that still needs the
 * state before must copy it first.
 */
interface AnchorEvent {
  readonly name: string;
  /** Whether it does anything now. */
  can(crew: AnchorCrew): boolean;
  does(crew: AnchorCrew): void;
}

/**
 * Counted on the crew, not per device: after three drops by anyone, no device can drop again,
 * which keeps the number of states finite in that direction.
 */
const DROPS_MAX = 3;
const LONGER = { m: 40, given: true, depthM: null, rollerM: 1 } as const;

/**
 * An event's number is its place in this list, and ways are made of these numbers. Each device
 * contributes eight events, so with two devices Ann's are 0 to 7, Ben's 8 to 15, and the drag is
 * 16; with three devices the drag is 24. Reordering or inserting events changes what a stored way
 * means.
 */
export const anchorEvents = (devices: number): readonly AnchorEvent[] => [
  ...Array.from({ length: devices }, (_, i) => eventsOf(i)).flat(),
  { name: "the boat drags 150 m", can: ({ isDragged }) => !isDragged, does: (crew) => crew.drag(true) },
  { name: "she is back", can: ({ isDragged }) => isDragged, does: (crew) => crew.drag(false) },
  ...(["all", "cut", "presses", "late"] as const).map((hearing) => ({
    name: HEARING[hearing],
    // The same kind of hearing still counts as a change while one device is apart.
    can: (crew: AnchorCrew) => crew.hearing !== hearing || crew.apart !== null,
    does: (crew: AnchorCrew) => crew.hear(hearing),
  })),
  ...(devices > 2 ? NAMES : []).map((name, i) => ({
    name: `${name} alone is out of reach`,
    can: ({ apart }: AnchorCrew) => apart !== i,
    does: (crew: AnchorCrew) => crew.hear("all", i),
  })),
  {
    name: "what was held up arrives, the newest first, and each twice",
    can: ({ late }) => late.length > 0,
    does: (crew) => crew.arrive(),
  },
];

const HEARING: Readonly<Record<Hearing, string>> = {
  all: "all hear each other",
  cut: "nobody hears anybody",
  presses: "documents are lost, and presses come",
  late: "everything is held up",
};

function eventsOf(i: number): readonly AnchorEvent[] {
  // Binds an event to device `i` by its index and not by the object: the search copies crews, and
  // the event must act on the device of the crew it is given.
  const event = (what: string, can: (device: CrewDevice, crew: AnchorCrew) => boolean, does: typeof can | Does) => ({
    name: `${NAMES[i]} ${what}`,
    can: (crew: AnchorCrew) => can(crew.devices[i] as CrewDevice, crew),
    // Some callbacks return a value, which is dropped here.
    does: (crew: AnchorCrew) => void does(crew.devices[i] as CrewDevice, crew),
  });
  const has = ({ anchor }: CrewDevice) => anchor.sharedAnchor !== null;
  return [
    event(
      "drops the anchor",
      (_, { drops }) => drops < DROPS_MAX,
      (device, crew) => crew.drop(device),
    ),
    event("raises it", has, (device, crew) => crew.raise(device)),
    event(
      "lets out chain",
      ({ anchor }) => (anchor.sharedAnchor?.radiusM ?? 40) < 40,
      (device, crew) => crew.command(device, { type: "anchor.chain", radius: 40, chain: LONGER }),
    ),
    event(
      "moves the anchor",
      (device) => device.anchor.sharedAnchor?.lat === 43.5,
      (device, crew) =>
        crew.command(device, { type: "anchor.re-set", lat: 43.50004, lon: device.anchor.sharedAnchor?.lon }),
    ),
    event(
      "switches the alarm on",
      (device) => has(device) && !device.anchor.alarmOn,
      (device, crew) => crew.command(device, { type: "anchor.alarm", on: true }),
    ),
    event(
      "switches the alarm off",
      (device) => has(device) && device.anchor.alarmOn,
      (device, crew) => crew.command(device, { type: "anchor.alarm", on: false }),
    ),
    event(
      "presses Silence",
      ({ anchor }) => anchor.view(null).dragging,
      (device, crew) => {
        // The state key compares this moment with when the boat went outside, and also asks
        // whether it is less than half a minute old.
        crew.pressedM = crew.m;
        crew.command(device, { type: "anchor.silence" });
      },
    ),
    event(
      "restarts",
      ({ known }) => known.size > 0,
      (device, crew) => crew.restart(device),
    ),
  ];
}

type Does = (device: CrewDevice, crew: AnchorCrew) => void;

/** The first fault is the one with the fewest events. Null: every order is sound. */
export function searchAnchorOrders({ offsMs, events, told }: OrderSearch): FoundFault | null {
  const all = anchorEvents(offsMs.length);
  const start = new AnchorCrew(offsMs);
  // The start counts as seen, so an event that leads back to it opens no new branch.
  const seen = new Set([stateKey(start)]);
  // Holds the new states reached by exactly the previous number of events. Finishing one length
  // before starting the next is what makes the first fault found a shortest one.
  let front: { readonly crew: AnchorCrew; readonly way: readonly number[] }[] = [{ crew: start, way: [] }];
  let tried = 0;
  for (let length = 1; length <= events; length += 1) {
    const next: typeof front = [];
    for (const { crew, way } of front) {
      for (const [number, event] of all.entries()) {
        if (!event.can(crew)) continue;
        tried += 1;
        // Events change a crew in place, and the same crew is the starting point for every other
        // event of this round.
        const after = copyOf(crew);
        const fault = happen(after, event);
        // Faults are looked at before known states are skipped, so a step that fails is reported
        // even if it ends in a state seen before.
        if (fault !== null) return { fault, way: [...way, number] };
        // Nothing follows after the last length, so the costly key is spared. The last line told
        // therefore reports 0 new states.
        if (length === events) continue;
        const key = stateKey(after);
        // The state was reached before by a way that is no longer, and whatever can follow is
        // tried from there.
        if (seen.has(key)) continue;
        seen.add(key);
        next.push({ crew: after, way: [...way, number] });
      }
    }
    told?.(`${length} events: ${tried} tried, ${next.length} new states`);
    front = next;
  }
  return null;
}

/**
 * A fault is either what the crew holds after the event, the pass and the check, or anything
 * thrown on the way. A thrown error gives its stack, so the text shows where it broke.
 */
function happen(crew: AnchorCrew, event: AnchorEvent): string | null {
  try {
    event.does(crew);
    crew.pass();
    crew.check();
    return crew.fault;
  } catch (error) {
    return error instanceof Error ? `${error.stack}` : String(error);
  }
}

/** What happens on a way that was found, event by event. */
export function replayAnchorOrder(offsMs: readonly number[], way: readonly number[]): string[] {
  const all = anchorEvents(offsMs.length);
  const crew = new AnchorCrew(offsMs);
  const story: string[] = [];
  for (const number of way) {
    const event = all[number];
    // A number outside the list gives no event and ends the story the same way as an event that is
    // not possible now.
    if (!event?.can(crew)) return [...story, `event ${number} cannot happen here`];
    const fault = happen(crew, event);
    const seen = crew.devices.map((device, i) => {
      const { dragging } = device.anchor.view(null);
      // A dragging anchor reads as "sounds" whatever the alarm switch says.
      const alarm = dragging ? "sounds" : device.anchor.alarmOn ? "alarm on" : "alarm off";
      const anchor = crew.numberOf(device);
      return `${NAMES[i]}: ${anchor === null ? "no anchor" : `anchor ${anchor}, ${alarm}`}`;
    });
    story.push(`${event.name}. ${seen.join("; ")}`);
    // The row of the event itself comes first, then the fault as the last entry, where the tests
    // look for it.
    if (fault !== null) return [...story, fault];
  }
  return story;
}

// ---- equal states

/** A press counts as new for half a minute; older ones are alike. */
const YOUNG_MS = 30_000;
/**
 * Matches the JSON text, so it depends on the key order wall, logical, actor. The "now" stamp in
 * the state key is written in that order for the same reason.
 */
const STAMP = /\{"wall":(\d+),"logical":(\d+),"actor":"(\w+)"\}/g;
/**
 * Has to be replaced before bare times, or the time in front of the colon would be taken out of
 * the name.
 */
const NAME = /\d{13}:\w+/g;
const TIME = /\d{13}/g;

/** Times, stamps and names count by their order alone. */
function stateKey(crew: AnchorCrew): string {
  const { devices, isDragged, hearing, apart, late, drops, raised, replaced, m, pressedM } = crew;
  // Each device's present time goes in as a stamp of its own. It is ranked with the others, so two
  // states differ if a stamp lies ahead of a device's clock in one and behind it in the other.
  const state = devices.map((device) => {
    const { anchor, link, known, over, outsideM } = device;
    const { anchors, anchor: cell, members } = link.replica?.doc ?? {};
    const { dragging, silenced, radius, circle } = anchor.view(null);
    const alarms = Object.values(members ?? {}).map(({ alarm, silenced: presses }) => [alarm?.v, presses?.v.length]);
    return [
      ...[anchor.heldAnchor, dragging, silenced !== null, radius, circle, anchors, cell, alarms],
      ...[[...known], [...over], outsideM === null ? null : pressedM >= outsideM],
      ...[link.refusedEnds, link.replica?.record.clock, { wall: crew.timeOf(device), logical: 0, actor: "now" }],
    ];
  });
  // The sending time enters only as younger than 30 s or not: 10 s and 20 s are alike, 20 s and 40
  // s are not.
  const held = late.map(({ from, to, item, sentM }) => [from, to, item.kind, item.body.update, m - sentM < YOUNG_MS]);
  const now = [isDragged, hearing, apart, drops, [...raised], [...replaced], m - pressedM < YOUNG_MS];
  let text = JSON.stringify([state, held, now]);
  // Padding makes text order equal number order: logical 2 and 10 become 000002 and 000010, while
  // unpadded "10" would sort before "2". Stamps go first, because they contain times that the
  // later patterns would break up.
  text = ranked(text, STAMP, (stamp) =>
    stamp.replace(STAMP, (_, wall, logical, actor) => `${wall} ${logical.padStart(6, "0")} ${actor}`),
  );
  text = ranked(ranked(text, NAME), TIME);
  // The set of seen states keeps one short digest each instead of the whole text.
  return createHash("md5").update(text).digest("base64");
}

/** Each match is replaced by its place among all. */
function ranked(text: string, pattern: RegExp, orderOf = (match: string) => match): string {
  // With no match at all the map is empty and the text stays as it is.
  const places = new Map([...new Set(text.match(pattern))].map((match) => [match, orderOf(match)]));
  // Equal order texts share one place. The times 1700000005000 and 1700000001000 become #1 and #0,
  // and so would any other pair in that order, however far apart.
  const order = [...new Set(places.values())].sort();
  return text.replace(pattern, (match) => `#${order.indexOf(places.get(match) ?? "")}`);
}
