// Devices with real keys and frames that join, leave and remove each other while some are cut off or switched off.
import { activeMembers, memberOf } from "../../src/watch/crew/document/crewRoles.ts";
import { compareHlc, type Hlc } from "../../src/watch/crew/document/hlc.ts";
import { MadeCrewDevice, type SentFrame } from "../made/madeCrewDevice.ts";
import { SeededRandom } from "../made/seededRandom.ts";
import { RemovedGuest } from "./removedGuest.ts";

export interface ReplicaRun {
  /** What broke; null when nothing did. */
  readonly failure: string | null;
  /** All that was done. */
  readonly story: readonly string[];
  /** Who is of a crew in the end, but for those whom somebody removed let in. */
  readonly aboard: string;
}

const STEP_MS = 10_000;
const ACTIONS = { least: 5, most: 25 } as const;
/** By then all that can hear each other are one crew again. */
const HEALED_MS = 600_000;
const LOST = 0.1;
/** Devices that answer each other without end. */
const FRAMES_MAX = 3000;

class Device extends MadeCrewDevice {
  isOff = false;
  /** Only devices in the same place hear each other. */
  place = 0;
  /** All keys that it ever had. */
  readonly keys = new Set<string>();
  joinedAt: Hlc | undefined;
  /** Let in by somebody who was, and neither removed nor gone since. */
  isProper = false;

  get isMember(): boolean {
    return this.link.replica !== null && this.link.leaving === null;
  }

  comesBy(host: Device): boolean {
    if (!this.join(host)) return false;
    this.keys.add(this.crew.key);
    this.joinedAt = memberOf(host.crew.doc, this.id)?.status.at;
    return true;
  }

  /** Whether this one has heard that the other came into the crew: the last time, if it came more than once. */
  knowsThatCame({ id, joinedAt }: Device): boolean {
    const status = memberOf(this.crew.doc, id)?.status;
    return status !== undefined && (joinedAt === undefined || compareHlc(status.at, joinedAt) >= 0);
  }
}

/**
 * The same seed gives the same run. `hasGuest`: the first that is removed has a changed program, and speaks on. `lost`: how many
 * of the frames; where none are, all others do the same with and without the guest.
 */
export function replicaWorld(seed: number, hasGuest = false, lost = LOST): ReplicaRun {
  const world = new ReplicaWorld(seed, hasGuest, lost);
  let failure: string | null = null;
  try {
    world.run();
  } catch (error) {
    failure = error instanceof Error ? error.message : String(error);
  }
  return { failure, story: world.story, aboard: world.aboard };
}

class ReplicaWorld {
  readonly story: string[] = [];
  private readonly random: SeededRandom;
  private readonly devices: readonly Device[];
  private lost: number;
  /** What the guest does changes nothing else of the run. */
  private readonly guestRandom: SeededRandom | null;
  private guest: RemovedGuest | null = null;

  constructor(seed: number, hasGuest: boolean, lost: number) {
    this.random = new SeededRandom(seed);
    this.lost = lost;
    this.guestRandom = hasGuest ? new SeededRandom(-seed) : null;
    this.devices = Array.from({ length: this.random.whole(3, 6) }, (_, i) => new Device(7 * i + (seed % 5)));
  }

  get aboard(): string {
    const aboard = this.devices.filter(({ isProper, isMember }) => isProper && isMember);
    return aboard.map(({ id }) => this.nameOf(id)).join("");
  }

  run(): void {
    const [first] = this.devices as [Device];
    first.link.mintCrew(first.c, null);
    first.isProper = true;
    for (let i = this.random.whole(ACTIONS.least, ACTIONS.most); i > 0; i -= 1) {
      this.act();
      if (this.random.chance(0.7)) this.pass(this.random.pick([1, 1, 3, 9, 60]) * STEP_MS);
    }
    this.story.push("all hear each other again");
    this.lost = 0;
    for (const device of this.devices) Object.assign(device, { isOff: false, place: 0 });
    this.pass(HEALED_MS);
    this.check();
  }

  private act(): void {
    const { random, devices } = this;
    const members = devices.filter((device) => device.isMember && !device.isOff);
    const by = members[random.whole(0, members.length - 1)];
    const other = devices[random.whole(0, devices.length - 1)];
    if (!by || !other) return;
    const chance = random.next();
    if (chance < 0.35) {
      const joiner = devices.find(({ isMember, isOff, place }) => !isMember && !isOff && place === by.place);
      if (!joiner?.comesBy(by)) return;
      joiner.isProper = by.isProper;
      this.tell(joiner, "joins by", by);
    } else if (chance < 0.5) {
      if (other === by || memberOf(by.crew.doc, other.id)?.status.v !== "active") return;
      this.tell(by, "removes", other);
      if (this.guestRandom && other.isMember) this.guest ??= new RemovedGuest(other, this.guestRandom);
      other.isProper = false;
      by.link.removeMembers(by.c, [other.id]);
    } else if (chance < 0.65) {
      for (const device of devices) device.place = random.chance(0.5) ? random.whole(0, 2) : 0;
      this.story.push(`places: ${devices.map(({ place }) => place)}`);
    } else if (chance < 0.75) {
      other.isOff = !other.isOff;
      this.tell(other, other.isOff ? "is off" : "is on");
    } else if (chance < 0.95) {
      // Long enough that the document goes in parts.
      const label = random.chance(0.3) ? "x".repeat(4000) : "";
      by.link.write(by.c, { t: "member", id: by.id, label: `${by.c.m}${label}` });
    } else {
      this.tell(by, "leaves");
      by.isProper = false;
      by.link.leave(by.c);
    }
  }

  private tell(device: Device, does: string, other?: Device): void {
    this.story.push([this.nameOf(device.id), does, other ? this.nameOf(other.id) : ""].join(" ").trim());
  }

  private nameOf = (id: string): string => "ABCDEF"[this.devices.findIndex((device) => device.id === id)] ?? id;

  private pass(ms: number): void {
    for (let passed = 0; passed < ms; passed += STEP_MS) {
      for (const device of this.devices) {
        if (device.isOff) device.c.pass(STEP_MS);
        else device.pass(STEP_MS);
        if (!device.isMember) continue;
        device.keys.add(device.crew.key);
        if (device.isOff) continue;
        device.link.send(device.c, "hb", null);
        this.guest?.speakTo(device);
      }
      this.carry();
    }
  }

  /** Until all was said. */
  private carry(): void {
    const take = (from: Device) => from.sent.splice(0).map((frame): [Device, SentFrame] => [from, frame]);
    let carried = 0;
    for (let frames = this.devices.flatMap(take); frames.length > 0; frames = this.devices.flatMap(take)) {
      carried += frames.length;
      if (carried > FRAMES_MAX) throw new Error("they never stop talking");
      for (const [from, frame] of frames) {
        if (from.isOff) continue;
        this.guest?.hear(frame);
        for (const to of this.devices) {
          const hears = to !== from && !to.isOff && to.place === from.place;
          if (hears && !(this.lost > 0 && this.random.chance(this.lost))) to.hear(frame);
        }
      }
    }
  }

  private check(): void {
    const members = this.devices.filter(({ isMember }) => isMember);
    if (members.some(RemovedGuest.isIn)) this.fail("a member took what the removed guest wrote");
    for (const a of members) {
      if (memberOf(a.crew.doc, a.id)?.status.v !== "active") this.fail("a device stays in a crew that it is not of");
      for (const b of members) {
        // Two that removed each other are two crews. Whoever else is apart from the crew was told so, and is in none.
        const knows = (one: Device, other: Device) => memberOf(one.crew.doc, other.id)?.status.v === "active";
        if (!knows(a, b) && !knows(b, a)) continue;
        if (a.crew.key !== b.crew.key) this.fail("two members have different keys");
        if (a.crew.digest !== b.crew.digest) this.fail("two members have different documents");
      }
      for (const b of this.devices) {
        const isGone = (memberOf(a.crew.doc, b.id)?.status.v ?? "active") !== "active";
        // Who was let in again, and went again, by one that left before anybody heard of it: nobody knows that it has it.
        if (isGone && b.keys.has(a.crew.key) && a.knowsThatCame(b)) this.fail("somebody who is gone has the key");
      }
    }
  }

  private fail(what: string): never {
    const tellOf = ({ id, isMember, link }: Device) => {
      if (!isMember || !link.replica) return `${this.nameOf(id)} is in no crew`;
      const { key, digest, doc } = link.replica;
      const aboard = activeMembers(doc).map((member) => this.nameOf(member.id));
      const boxes = Object.keys(doc.epoch?.v.keys ?? {}).map(this.nameOf);
      return `${this.nameOf(id)} has key ${key.slice(0, 4)} and document ${digest.slice(0, 4)}: ${aboard}, key for ${boxes}`;
    };
    throw new Error([what, ...this.devices.map(tellOf)].join("\n"));
  }
}
