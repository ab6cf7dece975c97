// A small crew at anchor: the real anchor watch, document and presses of each device, and what happened to each anchor.
import { b64url } from "../../../src/bytes.ts";
import { AnchorWatch } from "../../../src/watch/anchor/anchorWatch.ts";
import type { CrewStepContext } from "../../../src/watch/context.ts";
import type { CrewFact } from "../../../src/watch/crew/crewFacts.ts";
import { memberOf } from "../../../src/watch/crew/document/crewRoles.ts";
import { applyCrewDocUpdate, createCrewDoc, makeCrewDocUpdate } from "../../../src/watch/crew/document/docUpdate.ts";
import { Replica } from "../../../src/watch/crew/document/replica.ts";
import type { Link } from "../../../src/watch/crew/link/linkState.ts";
import {
  keepSilence,
  newLateFields,
  silencesMayDiffer,
  takeLateSilences,
} from "../../../src/watch/crew/link/presses/lateSilences.ts";
import {
  isAnySilence,
  newPressFields,
  press,
  sendBursts,
  takePress,
} from "../../../src/watch/crew/link/presses/presses.ts";
import { raiseAnchors, syncAnchor } from "../../../src/watch/crew/link/writes/anchorSync.ts";
import { write } from "../../../src/watch/crew/link/writes/docWrites.ts";
import type { CoreCommand, CoreInput } from "../../../src/watch/input.ts";

export const NAMES = ["Ann", "Ben", "Cy"] as const;
const T0 = 1_750_000_000_000;
const LAT = 43.5;
/**
 * Degrees of longitude in one metre at LAT: the cosine is about 0.725, so a degree has about
 * 80,750 m and this is about 0.0000124.
 */
const M_EAST = 1 / (111_320 * Math.cos((LAT * Math.PI) / 180));
/**
 * Far outside the 30 m circle that drop sets, and past the 100 m from which checkSiren counts the
 * boat as outside. numberOf takes its remainder by the same constant, so a dragged place does not
 * change an anchor's number.
 */
const DRAGGED_M = 150;
/** The siren needs some seconds outside. */
const STEP_MS = 2500;
/**
 * Devices that keep answering one another end in an error from carry, not in an endless loop.
 */
const ROUNDS_MAX = 40;

/** Who hears whom: nobody, all of it, presses alone, or all of it later. */
export type Hearing = "cut" | "all" | "presses" | "late";

/**
 * Something a link has queued. Without a value in only it goes to all the other devices, otherwise
 * to the device with that id alone.
 */
interface Item {
  readonly kind: string;
  // biome-ignore lint/suspicious/noExplicitAny: whatever the link sends.
  readonly body: any;
  readonly only?: string | undefined;
}

/**
 * One item on its way to one receiver, with from and to as indexes into devices. sentM stays the
 * moment of sending, so a frame that was held up still shows its age.
 */
interface Frame {
  readonly from: number;
  readonly to: number;
  readonly item: Item;
  readonly sentM: number;
  /** What the sender knew then. */
  readonly known: readonly number[];
  readonly over: readonly number[];
}

/** One step of a device. It is made anew for each, so that a copied device has its own. */
interface Step extends CrewStepContext {
  /**
   * Gathered by crewFact during the step and handed to anchor.crewFacts near its end.
   */
  readonly facts: CrewFact[];
}

function stepOf({ host, offMs }: CrewDevice, m: number): Step {
  const facts: CrewFact[] = [];
  return {
    ...{ t: T0 + m + offMs, m, facts },
    // True time, without offMs, whereas t follows the device's own clock: with an offMs of 5000, t
    // is 5 s ahead of this.
    now: () => T0 + m,
    // Repeatable bytes that differ between devices: the seed gives the upper two bits, the count
    // of calls the lower six. Seed 1 at its first call gives 65, 64, 64, 64 and so on in fours;
    // seed 2 starts at 128, so the two cannot meet. Seed 4 would overflow the byte.
    rand: (count) => {
      host.drawn += 1;
      return Uint8Array.from({ length: count }, (_, i) => host.seed * 64 + ((host.drawn >> (6 * (i % 4))) % 64));
    },
    // One slot whatever the key. It lies in host, not in the link, so it outlives restart.
    kvGet: () => host.crew,
    kvPut: (_, value) => {
      host.crew = value ?? null;
      return true;
    },
    crewFact: (fact) => facts.push(fact),
    ...{ request: () => {}, log: () => {}, crewNews: () => {} },
  };
}

/** The parts of a crew link that an anchor needs, without transport and seals. */
class MadeLink {
  replica: Replica | null = null;
  readonly leaving = null;
  refusedEnds = null;
  readonly notices: unknown[] = [];
  viewDirty = false;
  readonly vault: { readonly selfId: string };
  readonly out: Item[] = [];
  /** Everybody knows GPS time. */
  readonly clock = {
    now: (m: number) => ({ gpsTime: T0 + m, uncertaintyMs: 0 }),
    age: ({ observedAt }: { observedAt?: number }, m: number) =>
      observedAt === undefined ? undefined : T0 + m - observedAt,
  };

  constructor(selfId: string) {
    this.vault = { selfId };
    // A restart makes a new link, so presses and late silences begin empty again.
    Object.assign(this, newPressFields(), newLateFields());
  }

  get link(): Link {
    // The cast hides missing members from the type checker: whatever the real link functions come
    // to read must be added to this class by hand.
    return this as unknown as Link;
  }

  send(_: unknown, kind: string, body: unknown, { only }: { only?: string } = {}): void {
    this.out.push({ kind, body, only });
  }

  write(c: Step, ...change: [Parameters<Link["write"]>[1]]): boolean {
    return write(this.link, c, ...change);
  }

  docChanged(c: Step): void {
    silencesMayDiffer(this.link as never, c);
  }

  announce(_: unknown, only?: string): void {
    const { doc, digest } = this.replica as Replica;
    this.send(null, "doc", { kind: "state", doc, d: digest }, only === undefined ? {} : { only });
  }

  sendDigest(_: unknown, how = {}): void {
    this.send(null, "doc", { kind: "digest", d: this.replica?.digest }, how);
  }
}

export interface CrewDevice {
  readonly id: string;
  /** What its clock is ahead by. */
  readonly offMs: number;
  anchor: AnchorWatch;
  link: MadeLink;
  /** What its store holds of the crew, and how many random bytes it has had. */
  readonly host: { crew: string | null; drawn: number; readonly seed: number };
  /** The anchors of which it has heard, and those of which it knows that they ended. */
  readonly known: Set<number>;
  readonly over: Set<number>;
  /** Since when the boat has been outside its circle; null inside. */
  outsideM: number | null;
}

/**
 * Runs the devices on one shared time m and keeps an account of the anchors apart from theirs.
 * Actions such as drop and raise step one device and then carry what it said to the others; pass
 * moves the time on. check and checkEnd compare the devices with the account, and what they find
 * goes to fault, not into an exception.
 */
export class AnchorCrew {
  m = 1_000_000;
  isDragged = false;
  hearing: Hearing = "all";
  /** The one device that hears nobody, and is not heard. */
  apart: number | null = null;
  readonly devices: CrewDevice[] = [];
  /**
   * Filled by carry while hearing is "late" and emptied by arrive. While it holds anything, check
   * does not ask the devices to agree.
   */
  late: Frame[] = [];
  drops = 0;
  /** By the name that the crew's document has for it. */
  private readonly numbers = new Map<string, number>();
  /** By number: somebody who knew it raised it, or dropped another one in its place. */
  readonly raised = new Set<number>();
  readonly replaced = new Set<number>();
  /** When somebody last pressed Silence or Raise. */
  pressedM = Number.NEGATIVE_INFINITY;
  fault: string | null = null;

  /**
   * Takes one clock offset for each device, three at most: ids, names and random bytes are made
   * for no more. All devices start from the same document, in which all are already active
   * members.
   */
  constructor(offsMs: readonly number[]) {
    const at = { wall: T0, logical: 0, actor: "a" };
    let doc = createCrewDoc("crew", at, { id: "a", name: "Ann", label: "", kind: "", contacts: null });
    const ids = offsMs.map((_, i) => "abc"[i] ?? "");
    for (const [i, id] of ids.entries()) {
      const joined = {
        t: "member",
        id,
        name: NAMES[i] ?? id,
        joinedAt: { ...at, logical: i },
        status: "active",
      } as const;
      doc = applyCrewDocUpdate(doc, makeCrewDocUpdate("a", i + 1, { ...at, logical: i + 1 }, joined));
    }
    const key = b64url(new Uint8Array(32));
    for (const [i, id] of ids.entries()) {
      const device: CrewDevice = {
        ...{ id, offMs: offsMs[i] ?? 0, anchor: new AnchorWatch(null), link: new MadeLink(id) },
        host: { crew: null, drawn: 0, seed: i + 1 },
        ...{ known: new Set(), over: new Set(), outsideM: null },
      };
      this.devices.push(device);
      const how = { from: null, farewellMs: 0 };
      device.link.replica = Replica.handed(stepOf(device, this.m), id, { crewId: "crew", epoch: 0, key, doc }, how);
    }
    // Gives every device positions before the first order comes.
    this.pass();
  }

  /** By the device's own clock. */
  timeOf({ offMs }: CrewDevice): number {
    return T0 + this.m + offMs;
  }

  get place() {
    return { lat: LAT, lon: 16.25 + (this.isDragged ? DRAGGED_M * M_EAST : 0) };
  }

  drag(isDragged: boolean): void {
    this.isDragged = isDragged;
  }

  /** Each anchor lies a thumb's breadth further east: by that the checks tell them apart. */
  numberOf({ anchor: { sharedAnchor } }: CrewDevice): number | null {
    if (sharedAnchor === null) return null;
    // Takes the offset in metres, drops the dragged 150 m and counts steps of 2 cm. Anchor 3
    // dropped after dragging lies at 150.06 m: 0.06 remains, which makes 3. Rounding absorbs the
    // errors of floating point.
    return Math.round((((sharedAnchor.lon - 16.25) / M_EAST) % DRAGGED_M) / 0.02);
  }

  drop(device: CrewDevice): void {
    this.drops += 1;
    // A drop replaces the anchors this device has heard of, and no others. One dropped by a device
    // it could not hear goes on standing in the account.
    for (const number of device.known) this.end(device, number, this.replaced);
    device.known.add(this.drops);
    const { lat, lon } = this.place;
    const cmd = { type: "anchor.drop", lat, lon: lon + this.drops * 0.02 * M_EAST, radius: 30 };
    this.step(device, { kind: "command", cmd });
    // Must come before carry: toldBy turns the names in a document change into numbers, and would
    // skip one that is not yet here.
    this.numbers.set(`${device.anchor.heldAnchor.name}`, this.drops);
    this.carry();
  }

  raise(device: CrewDevice): void {
    this.pressedM = this.m;
    for (const number of device.known) this.end(device, number, this.raised);
    this.command(device, { type: "anchor.raise" });
  }

  private end(device: CrewDevice, number: number, ends: Set<number>): void {
    // An anchor this device already knew to be over is not ended a second time. So raising after a
    // replacement does not count the old anchor as raised too.
    if (!device.over.has(number)) ends.add(number);
    device.over.add(number);
  }

  command(device: CrewDevice, cmd: CoreCommand): void {
    // This leaves pressedM alone, so checkSiren goes on expecting a sound unless the caller sets
    // it.
    this.step(device, { kind: "command", cmd });
    this.carry();
  }

  restart(device: CrewDevice): void {
    // The round trip through JSON leaves the new watch what a stored snapshot can hold, and no
    // object shared with the old one.
    device.anchor = new AnchorWatch(JSON.parse(JSON.stringify(device.anchor.snapshot())));
    device.link = new MadeLink(device.id);
    const c = stepOf(device, this.m);
    device.link.replica = Replica.load(c, device.id);
    device.link.docChanged(c);
    this.step(device, { kind: "wake" });
    this.carry();
  }

  /** Ten seconds, with positions. */
  pass(): void {
    for (let n = 0; n < 4; n += 1) {
      this.m += STEP_MS;
      const { lat, lon } = this.place;
      for (const device of this.devices) {
        const fixTime = this.timeOf(device);
        const at = { lat: lat + (n % 2) * 1e-6, lon, acc: 4 };
        this.step(device, { kind: "fix", source: "gps", ...at, fixTime, gpsTime: T0 + this.m });
      }
      this.carry();
    }
  }

  hear(hearing: Hearing, apart: number | null = null): void {
    this.hearing = hearing;
    this.apart = apart;
    // What was said while devices were cut off is gone, so the digests are what lets them find out
    // that their documents differ.
    for (const { link } of this.devices) link.sendDigest(null);
    this.carry();
  }

  /** What was held up comes, the newest first, and each twice. */
  arrive(): void {
    // Each frame is taken out before delivery, so answers that are held up again wait for the next
    // arrive and do not lengthen this loop.
    for (const frame of this.late.splice(0).reverse()) for (const _ of [1, 2]) this.deliver(frame);
    this.carry();
  }

  /** Until all was said. */
  private carry(): void {
    for (let rounds = 0; ; rounds += 1) {
      // This empties the queues even when nobody hears. With "cut" the items are lost, not kept
      // for later.
      const frames = this.devices.flatMap((_, from) => this.framesOf(from));
      if (this.hearing === "late") this.late.push(...frames);
      const heard = frames.filter(
        ({ item }) => this.hearing === "all" || (this.hearing === "presses" && item.kind !== "doc"),
      );
      // With "cut" and "late" this ends the first round; otherwise the answers to one round are
      // the frames of the next.
      if (heard.length === 0) return;
      if (rounds > ROUNDS_MAX) throw new Error("they never stop talking");
      for (const frame of heard) this.deliver(frame);
    }
  }

  private framesOf(from: number): Frame[] {
    const { link, known, over } = this.devices[from] as CrewDevice;
    // Copies, because the sender may learn more before a late frame arrives, and the receiver must
    // not be credited with that.
    const told = { from, sentM: this.m, known: [...known], over: [...over] };
    return link.out.splice(0).flatMap((item) =>
      this.devices.flatMap(({ id }, to) => {
        if (from === this.apart || to === this.apart) return [];
        const isFor = to !== from && (item.only === undefined || item.only === id);
        return isFor ? [{ ...told, to, item }] : [];
      }),
    );
  }

  private deliver(frame: Frame): void {
    const to = this.devices[frame.to];
    if (!to) return;
    const { known, over } = this.toldBy(frame);
    for (const number of known) to.known.add(number);
    for (const number of over) to.over.add(number);
    this.step(to, { kind: "lan" }, frame);
  }

  /** A whole document tells all that its sender knew, and a change of it what was changed. */
  private toldBy({ item: { kind, body }, known, over }: Frame): Pick<Frame, "known" | "over"> {
    // Digests and presses fall through to empty lists: they teach the receiver nothing about
    // anchors in this account.
    if (kind === "doc" && body.kind === "state") return { known, over };
    const { t, name, ends = [] } = (kind === "doc" && body.update?.patch) || {};
    if (t !== "anchor") return { known: [], over: [] };
    const numbered = (names: readonly string[]) => names.flatMap((one) => this.numbers.get(one) ?? []);
    return { known: numbered([...ends, name]), over: numbered(ends) };
  }

  /** As the stages of the core join the parts. */
  private step(device: CrewDevice, input: CoreInput, frame?: Frame): void {
    const { anchor, link } = device;
    const c = stepOf(device, this.m);
    // Taken before anything changes, for checkEnd to compare with the state after the step.
    const before = { number: this.numberOf(device), isOn: anchor.judgedSource !== null };
    // t and m come from the step's context, so callers can leave them out and the input cannot
    // disagree with the context.
    const pressed = anchor.step(c, { ...input, t: c.t, m: c.m });
    if (frame) this.take(device, c, frame);
    for (const command of pressed) this.press(device, c, command);
    sendBursts(link.link as never, c);
    takeLateSilences(link.link as never, c);
    anchor.crewIs(c, "crew");
    // Comes after the received frame and the presses, so the watch and the document are matched on
    // what this very step brought.
    const agreed = syncAnchor(link.link as never, c, anchor.heldAnchor);
    if (agreed?.accepted) {
      anchor.sharedWritten();
      anchor.receiveAnchor(c, agreed);
    }
    const isTold = anchor.takeEnd() !== null;
    anchor.crewFacts(c, c.facts);
    anchor.logRows();
    const alarm = anchor.alarmStatus();
    const own = memberOf((link.replica as Replica).doc, device.id)?.alarm?.v;
    // Written on a difference alone. A write in each step would make new frames for ever, and
    // carry would reach its limit.
    if (JSON.stringify(own) !== JSON.stringify(alarm)) link.write(c, { t: "member", id: device.id, alarm });
    // Whoever gives a command may end the alarm by it, so the rules for an unexpected end hold for
    // the other inputs.
    if (input.kind !== "command") this.checkEnd(device, before, isTold);
  }

  private take({ link }: CrewDevice, c: Step, { from, item, sentM }: Frame): void {
    const sender = this.devices[from]?.id ?? "";
    if (item.kind !== "doc") {
      const heard = { sender, dev: "", seq: 1, hlc: c.t, ...item };
      // The last value is the age of the press: one sent at 1,010,000 and delivered at 1,030,000
      // is 20,000 ms old.
      takePress(link.link as never, c, heard, this.m - sentM);
      return;
    }
    const receipt = link.replica?.receive(c, sender, item.body, null);
    if (!receipt?.taken) return;
    // The answer is the whole document, to the sender alone.
    if (receipt.answer) link.announce(c, sender);
    if (receipt.changed) link.docChanged(c);
  }

  private press({ link }: CrewDevice, c: Step, command: CoreCommand): void {
    if (command.type === "crew.raise") press(link.link as never, c, { ends: raiseAnchors(link.link as never, c).ends });
    const silence = command.silence as Parameters<typeof keepSilence>[3] | undefined;
    if (!silence || !isAnySilence(silence)) return;
    const id = press(link.link as never, c, { silence });
    // Kept under the id of its press, and not at all when press gave none.
    if (id !== null) keepSilence(link.link as never, c, id, silence);
  }

  /** An alarm ends only with the last anchor that stands, or when somebody who knew its own dropped another one. */
  private checkEnd(device: CrewDevice, before: { number: number | null; isOn: boolean }, isTold: boolean): void {
    const { number, isOn } = before;
    if (!isOn || number === null || device.anchor.judgedSource !== null) return;
    // Raising this anchor is not enough while the device still holds one: if 1 is raised and 2
    // stands, the watch must go over to 2.
    const isOver = this.raised.has(number) && device.anchor.sharedAnchor === null;
    const who = this.nameOf(device);
    if (!isOver && !this.replaced.has(number)) this.fail(`the alarm of ${who} ends, and nobody meant that`);
    if (!isTold) this.fail(`the alarm of ${who} ends, and nobody is told`);
  }

  /** Once an event has settled. */
  check(): void {
    for (const device of this.devices) {
      this.checkSiren(device);
      const number = this.numberOf(device);
      if (number !== null && device.over.has(number))
        this.fail(`a raised anchor stands again for ${this.nameOf(device)}`);
    }
    // Agreement can be asked for only when everybody hears everything and nothing is still on its
    // way.
    if (this.hearing !== "all" || this.apart !== null || this.late.length > 0) return;
    const held = this.devices.map(({ anchor }) => JSON.stringify(anchor.sharedAnchor));
    if (new Set(held).size > 1) this.fail(`they hold different anchors: ${held.join(" ")}`);
    const standing = Array.from({ length: this.drops }, (_, i) => i + 1).filter(
      (number) => !this.raised.has(number) && !this.replaced.has(number),
    );
    const [first] = this.devices;
    const number = first ? this.numberOf(first) : null;
    // Several may stand after drops by devices that were cut off. With 1 and 2 standing either
    // will do, but holding none is a fault; with none standing, holding none is the only right
    // state.
    if (number === null ? standing.length > 0 : !standing.includes(number)) {
      this.fail(`anchor ${number} is the crew's, and ${standing.join(" and ") || "none"} stands`);
    }
  }

  /** A boat outside her circle is heard, until somebody presses Silence. */
  private checkSiren(device: CrewDevice): void {
    const { anchor } = device;
    const { circle, dragging } = anchor.view(null);
    // Centres differ from the boat's place by centimetres or by about 150 m, so 100 m parts the
    // two cases clearly.
    const isOutside = circle !== null && Math.abs(circle.lon - this.place.lon) > 100 * M_EAST;
    if (!isOutside) device.outsideM = null;
    else device.outsideM ??= this.m - 4 * STEP_MS;
    // outsideM is set back by the 10 s of one pass, to when the boat can have left. First seen
    // outside at 1,020,000, it becomes 1,010,000, and a press at that moment or later excuses the
    // quiet.
    if (device.outsideM === null || !anchor.judgedSource || dragging || this.pressedM >= device.outsideM) return;
    this.fail(`${this.nameOf(device)} is quiet while the boat drags`);
  }

  private nameOf(device: CrewDevice): string {
    return NAMES[this.devices.indexOf(device)] ?? "";
  }

  private fail(what: string): void {
    // The first fault stays, since later ones may merely follow from it.
    this.fault ??= what;
  }
}
