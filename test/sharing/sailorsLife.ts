// Made-up people who befriend, join, sell, block and leave by chance. After each step everybody asks for everything.
import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { BoatClaim, type ClaimHost } from "../../page/model/boats/boatClaim.ts";
import { isSeenBy, SHARES } from "../../src/social/sharingRules.ts";
import type { Asked } from "../../standin/backend/asked.ts";
import { BackendServer } from "../../standin/backend/server.ts";
import { removeRows } from "../../standin/backend/store/tables.ts";
import { CALLS, TABLES } from "../../standin/backend/subjects.ts";
import { keepInPassing } from "../made/passingFile.ts";
import { SeededRandom } from "../made/seededRandom.ts";
import type { SimulationResult } from "../simulation/simulation.ts";
import { CrewPages, type Word } from "./crewPages.ts";
import { answerTo, askEverything, type Ids, threadsOf, undone } from "./everyCall.ts";
import { type Attempt, intrude, type Others } from "./intruder.ts";
import { type Boat, type Fact, type Kind, learns, movedTo, NOBODY, World } from "./whoLearns.ts";

const T0 = Date.parse("2026-05-01T12:00:00Z");
const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const NAMES = ["ann", "ben", "cara", "dan"] as const;
/** Boats lie at these, or side by side. Nobody comes from one to another within an hour, and everybody in half a day. */
const BAYS = [-30, -24, -18] as const;

/** Much can't happen just then; something else does instead. */
const TRIES_MAX = 8;
/** The part of the steps after which somebody tries to change what others have. */
const INTRUSIONS = 0.25;

/** What a faulty backend does after each step. */
export type Spoil = (asked: Asked<null>, world: World) => void;

export async function sailorsLife(seed: number, steps: number, spoil: Spoil = () => {}): Promise<SimulationResult> {
  const folder = mkdtempSync(join(tmpdir(), "quillomarn-"));
  const world = new World(T0);
  const backend = await BackendServer.start({ folder, now: () => world.now });
  keepInPassing(backend);
  const life = new Life(backend, world, new SeededRandom(seed));
  try {
    await life.begin();
    for (let step = 0; step < steps; step += 1) {
      await life.step();
      backend.perform((asked) => spoil(asked, world));
      const message = life.compare() ?? life.knock() ?? (life.chance(INTRUSIONS) ? life.intrusion() : null);
      if (message !== null) {
        return { steps: step + 1, madeUpMs: world.now - T0, restarts: 0, failure: { message, steps: life.story } };
      }
    }
    return { steps, madeUpMs: world.now - T0, restarts: 0 };
  } finally {
    await backend.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Each time another one. */
const TELLS_SECRETS = /^(?:create_friend_invite|live_share_create|track_link_create) /;
/** Takes no part, but is let aboard by whoever is to be taken off. */
const HELPER = "eve";
/** What others keep of an account that is gone. */
const REMAIN: ReadonlySet<Kind> = new Set(["place", "line", "flotilla"]);

const words = ({ n }: Fact): string => `fact${n}x`;
/** Its number is in the last digits. */
const latitude = ({ n }: Fact): number => Number((46.8 + n / 100_000).toFixed(5));
const tale = ({ n, at, ...fact }: Fact): string => `${JSON.stringify(fact)} of ${new Date(at).toISOString()}`;

function* factsIn(answer: string): Generator<number> {
  for (const [, word, degrees] of answer.matchAll(/fact(\d+)x|46\.8(\d{4})(?!\d)/g)) {
    yield Number(word ?? degrees);
  }
}

class Life {
  readonly story: string[] = [];
  private readonly backend: BackendServer;
  private readonly world: World;
  private readonly random: SeededRandom;
  private readonly idOf = new Map<string, string>();
  /** What the crews of boats say, by the boat's name; a second one's with a 2 behind it. */
  private readonly pages = new Map<string, CrewPages>();
  /** Whom her owner let aboard beside a new phone that is there alone. */
  private readonly secondCrews = new Map<string, Set<string>>();
  /** Who was taken off which boat and is not back, and the key that was made for it. */
  private readonly takenOff = new Map<string, string>();
  /** All that somebody had, the present one last. */
  private readonly phones = new Map<string, string[]>();
  /** By a thing's id, whose it is; a link is a boat's. */
  private readonly whose = new Map<string, string>();
  /** What everybody was told last, by the question. */
  private readonly answers = new Map<string, Map<string, string>>();
  private readonly ids: Record<keyof Ids, string[]> = {
    ...{ people: [], boats: [], posts: [], entries: [], lists: [], trips: [], flotillas: [], links: [], tokens: [] },
    ...{ handles: [], places: [] },
  };
  private readonly listOf = new Map<string, string>();
  /** What former mates wrote to each other after a sale, and their phones still have to hand in. */
  private unsent: readonly Fact[] = [];
  private facts = 0;
  private keys = 0;
  private phonesMade = 0;

  constructor(backend: BackendServer, world: World, random: SeededRandom) {
    this.backend = backend;
    this.world = world;
    this.random = random;
  }

  async begin(): Promise<void> {
    const { backend, world, ids } = this;
    for (const name of NAMES) {
      const id = await backend.accounts.ensure(`${name}@boats.example`, "correct horse", name);
      this.idOf.set(name, id);
      ids.people.push(id);
      world.people.set(name, { isShown: true, name: null, where: null });
      this.ask(name, "set_handle", { p_handle: name });
      ids.handles.push(name);
      this.rename(name);
      this.buyPhone(name);
      this.launch(name);
    }
    // The first one by somebody who takes no part: places go with blocks as well.
    this.idOf.set(HELPER, await backend.accounts.ensure("eve@boats.example", "correct horse", HELPER));
    for (const [i, author] of [HELPER, "ann", "ben"].entries()) {
      const p_id = this.remember("places", randomUUID(), author);
      this.ask(author, "place_add", {
        p_id,
        p_kind: "harbour",
        p_name: `Quay of ${author}`,
        p_lon: -30 + i / 10,
        p_lat: 46.8,
      });
      backend.command(`approve ${i + 1}`);
      for (const by of NAMES) {
        if (by !== author)
          this.ask(by, "review_put", { p_id: randomUUID(), p_place: p_id, p_rating: 4, p_body: "Calm" });
      }
    }
    const flotilla = this.ask("ann", "flotilla_create", { p_id: randomUUID(), p_name: "Summer" });
    ids.flotillas.push(String(flotilla));
    this.boat("ann's").flotillaAt = world.now;
    for (const owner of NAMES) {
      const id = this.remember("lists", randomUUID(), owner);
      this.ask(owner, "list_create", { p_id: id, p_name: "Summer" });
      this.ask(owner, "list_item_add", { p_list: id, p_place: this.quay });
      this.listOf.set(owner, id);
      world.lists.set(owner, new Set());
    }
  }

  /** One thing happens; then every boat with somebody aboard tells where she is. */
  async step(): Promise<void> {
    const { world, backend } = this;
    world.now += MINUTE_MS;
    const moment = () => `${world.now} ${backend.db.get<{ n: number }>("SELECT total_changes() AS n")?.n}`;
    const before = moment();
    for (let tries = 0; tries < TRIES_MAX && moment() === before; tries += 1) await this.happen();
    for (const [name, { crew }] of world.boats) if (crew.size > 0) this.sail(name);
  }

  private async happen(): Promise<void> {
    const { world } = this;
    const alive = [...world.people.keys()];
    const who = this.any(alive);
    const other = this.any(alive.filter((name) => name !== who));
    const doing = this.any(this.chance(0.2) ? Object.keys(ON_BOATS) : Object.keys(DOINGS));
    // Most often of an own boat.
    const suits = ON_BOATS[doing] ?? world.isOf;
    const suitable = [...world.boats].flatMap(([name, boat]) => (suits(who, boat) ? [name] : []));
    const boat = this.any(suitable.length > 0 && this.chance(0.7) ? suitable : [...world.boats.keys()]);
    await DOINGS[doing]?.(this, { who, other, boat });
    this.story.push(`${who} ${doing} ${other} ${boat}`);
  }

  /** What was told and must not be, or was not and must. */
  compare(): string | null {
    const { world, backend } = this;
    for (const who of [...world.people.keys(), NOBODY]) {
      const { told, leak, answers } = backend.perform((asked) => this.listen(asked, who));
      if (leak !== null) return leak;
      const kept = world.facts.find((fact) => !told.has(fact.n) && learns(world, who, fact) === "told");
      if (kept) return `${who} does not learn ${tale(kept)}`;
      this.answers.set(who, answers);
    }
    return null;
  }

  /** Who is not of a crew has keys of it, perhaps the present one. None comes aboard by them. */
  knock(): string | null {
    for (const [name, boat] of this.world.boats) {
      for (const who of [...this.world.people.keys(), HELPER]) {
        if (this.world.isOf(who, boat)) continue;
        for (const p_proof of this.oldKeys(who, name).slice(-3)) {
          for (const seat of this.devices(who, name).slice(-4)) {
            const isAboard = this.ask(who, "claim_boat", { ...seat, p_name: name, p_proof, p_captain: true }) === true;
            if (isAboard) return `${who} comes aboard ${name} by an old key`;
          }
        }
      }
    }
    return null;
  }

  private listen(asked: Asked<null>, who: string, isWorth?: (question: string) => boolean) {
    const { world, ids } = this;
    const facts = new Map(world.facts.map((fact) => [fact.n, fact]));
    const told = new Set<number>();
    const answers = new Map<string, string>();
    let leak: string | null = null;
    // What a link shows it shows to anybody who has it, with an account or without.
    const known = who === NOBODY ? ids : { ...ids, tokens: ["none"], handles: ["none"] };
    const hear = (question: string, answer: unknown) => {
      const text = JSON.stringify(answer) ?? "";
      answers.set(question, text);
      for (const n of factsIn(text)) {
        told.add(n);
        const fact = facts.get(n);
        if (leak === null && fact && learns(world, who, fact) === "never")
          leak = `${who} learns ${tale(fact)} by ${question}`;
      }
    };
    askEverything(asked, this.idOf.get(who) ?? null, known, hear, isWorth);
    return { told, leak, answers };
  }

  /** Whatever somebody tries to change of what others have, it tells them nothing, and nobody is told anything else. */
  intrusion(): string | null {
    const everybody = [...this.world.people.keys()];
    const who = this.any(everybody);
    const reader = this.any([...everybody, NOBODY].filter((name) => name !== who));
    const others = this.othersThan(who);
    return this.backend.perform((asked) => {
      const harmOf = (change: () => unknown) =>
        undone(asked.db, () => {
          change();
          return this.leakTo(asked, who) ?? this.newsFor(asked, reader);
        });
      let done: readonly Attempt[] = [];
      const harm = harmOf(() => {
        done = intrude({ ...asked, me: this.id(who) }, others);
      });
      if (harm === null) return null;
      for (const { what, change } of done) {
        const found = harmOf(change);
        if (found !== null) return `${who} sends ${what}, and ${found}`;
      }
      return `${who} sends all that names what others have, and ${harm}`;
    });
  }

  private leakTo(asked: Asked<null>, who: string): string | null {
    const before = this.answers.get(who);
    return this.listen(asked, who, (question) => before?.get(question) !== "").leak;
  }

  /** What somebody is told now instead of what they were told before. */
  private newsFor(asked: Asked<null>, who: string): string | null {
    const before = this.answers.get(who) ?? new Map<string, string>();
    const { answers } = this.listen(asked, who, (question) => Boolean(before.get(question)));
    for (const [question, answer] of answers) {
      const was = before.get(question) ?? "";
      if (was === answer || TELLS_SECRETS.test(question)) continue;
      const from = Math.max(0, [...was].findIndex((letter, i) => letter !== answer[i]) - 60);
      const [now, then] = [answer, was].map((text) => text.slice(from, from + 200));
      return `${who} is told ${now} instead of ${then} by ${question}`;
    }
    return null;
  }

  private othersThan(who: string): Others {
    const { world, ids } = this;
    const isOthers = (id: string) => this.whose.get(id) !== who;
    const led = [...world.boats].flatMap(([name, boat]) => (world.looksAfter(who, boat) ? [] : [name]));
    // Also those that are gone: nobody gets their ids again.
    const boats = ids.boats.filter((name) => !world.boats.has(name) || !world.isOf(who, this.boat(name)));
    const flotillas = world.isInFlotilla(who) ? [] : ids.flotillas;
    const posts = ids.posts.filter((id) => world.isBlocked(who, this.whose.get(id) ?? ""));
    const entries = ids.entries.filter((id) => !world.seesPage(who, this.whose.get(id) ?? ""));
    const me = this.id(who);
    return {
      ...{ ...ids, boats, flotillas },
      ...{
        posts: ids.posts.filter(isOthers),
        entries: ids.entries.filter(isOthers),
        trips: ids.trips.filter(isOthers),
      },
      ...{ lists: ids.lists.filter(isOthers), places: ids.places.filter(isOthers) },
      ...{ ledBoats: led, links: ids.links.filter((id) => led.includes(this.whose.get(id) ?? "")) },
      threads: threadsOf({ ...ids, boats, flotillas, posts, entries, people: ids.people.filter((id) => id !== me) }),
      proofs: boats.flatMap((name) => this.oldKeys(who, name)).slice(-3),
      device: this.any(this.devices(who, "")).p_device,
    };
  }

  any<Item>(items: readonly Item[]): Item {
    return items[this.random.whole(0, items.length - 1)] as Item;
  }

  id = (name: string): string => this.idOf.get(name) ?? "";

  boat(name: string): Boat {
    const boat = this.world.boats.get(name);
    if (!boat) throw new Error(`no boat ${name}`);
    return boat;
  }

  ask(who: string, name: string, args: object): unknown {
    return this.backend.perform((asked) => CALLS.get(name)?.answer(args, { ...asked, me: this.id(who) }));
  }

  /** Whether the backend does not refuse it. */
  isTaken = (ask: () => unknown): boolean => answerTo(ask) !== null;

  run(sql: string, values: Record<string, string>): void {
    this.backend.perform(({ db }) => db.run(sql, values));
  }

  /** Takes the place of the last one of its kind where there can be but one. */
  fact(fact: Omit<Fact, "n" | "at"> & { readonly at?: number }, replaces: (fact: Fact) => boolean = () => false): Fact {
    const { world } = this;
    this.facts += this.facts % 10 === 9 ? 2 : 1;
    const made = { at: world.now, ...fact, n: this.facts };
    world.facts = [...world.facts.filter((old) => !replaces(old)), made];
    return made;
  }

  rename(who: string): void {
    const fact = this.fact({ kind: "name", by: who }, ({ kind, by }) => kind === "name" && by === who);
    const person = this.world.people.get(who);
    if (person) person.name = fact;
    this.run("UPDATE profiles SET display_name = :name WHERE id = :id", { id: this.id(who), name: words(fact) });
  }

  /** The phone in somebody's hand. */
  seat = (who: string, boat: string) => ({ p_vessel: boat, p_device: this.phones.get(who)?.at(-1) ?? "" });
  tablet = (who: string, boat: string) => ({ p_vessel: boat, p_device: this.id(who).slice(-12) });
  /** With which an owner went aboard alone. */
  newPhone = (who: string, boat: string) => ({
    p_vessel: boat,
    p_device: this.id(who).replaceAll("-", "").slice(8, 20),
  });
  /** Also those that they lost. */
  devices = (who: string, boat: string) => [
    ...[this.tablet, this.newPhone].map((device) => device(who, boat)),
    ...(this.phones.get(who) ?? []).map((p_device) => ({ p_vessel: boat, p_device })),
  ];

  private buyPhone(who: string): void {
    this.phonesMade += 1;
    this.phones.set(who, [...(this.phones.get(who) ?? []), this.phonesMade.toString(16).padStart(12, "0")]);
  }

  /** The old one may lie overboard, or somebody else signs in there. */
  changePhone(who: string, heir: string | null): void {
    const old = this.seat(who, "").p_device;
    const aboard = (person: string) =>
      [...this.world.boats].flatMap(([name, { crew }]) => (crew.has(person) ? name : []));
    this.buyPhone(who);
    for (const name of aboard(who)) this.claim(who, name);
    if (heir === null) return;
    for (const name of aboard(who)) this.ask(who, "release_boat", { p_vessel: name, p_device: old });
    this.phones.set(heir, [...(this.phones.get(heir) ?? []), old]);
    for (const name of aboard(heir)) this.claim(heir, name);
  }

  private pagesOf(name: string, deviceOf: DeviceOf = this.seat): CrewPages {
    const crew = deviceOf === this.newPhone ? `${name} 2` : name;
    const pages = this.pages.get(crew) ?? new CrewPages(this.madeKey());
    this.pages.set(crew, pages);
    return pages;
  }

  private madeKey(): string {
    this.keys += 1;
    return String(this.keys).padStart(64, "0");
  }

  /** Its page and its core speak for themselves: either may be first, and no page may be open. */
  claim(who: string, name: string, deviceOf: DeviceOf = this.seat, hasPage = true): void {
    this.tellLate(who, name, deviceOf);
    const args = { ...deviceOf(who, name), p_proof: this.pagesOf(name, deviceOf).key };
    const byCore = () => this.ask(who, "crew_device_seat", args);
    if (this.chance(0.3)) byCore();
    if (this.chance(0.3)) this.isTaken(() => this.tell(who, name, deviceOf));
    const claim = { ...args, p_name: name, p_captain: this.boat(name).owner === who };
    const isAboard = hasPage ? this.ask(who, "claim_boat", claim) === true : byCore() === "mine";
    if (!isAboard) throw new Error(`${who} cannot go aboard ${name}`);
    this.isAboard(who, name, deviceOf);
  }

  /** On a device that saw the crew's key change while nobody was signed in there. */
  async claimLate(who: string, name: string): Promise<void> {
    const [before = "", key = before] = this.pagesOf(name).keys.slice(-2);
    let identity = { vesselId: name, crewId: "crew", name, proof: before, captain: true };
    const host: ClaimHost = {
      ...{ account: () => this.id(who), deviceId: () => this.seat(who, name).p_device, identity: () => identity },
      ...{ changed: () => {}, gone: () => {} },
      call: async (call, args) => ({ data: this.ask(who, call, args ?? {}), problem: null }),
    };
    const claim = new BoatClaim(host, { getItem: () => null, setItem: () => {} });
    claim.noteCrew();
    identity = { ...identity, proof: key };
    claim.start();
    await claim.sync();
    if (claim.vessel !== name) throw new Error(`${who} cannot go aboard ${name} later`);
    this.isAboard(who, name, this.seat);
  }

  private isAboard(who: string, name: string, deviceOf: DeviceOf): void {
    const boat = this.boat(name);
    const pages = this.pagesOf(name, deviceOf);
    if (pages.saidOf(this.id(who))?.word !== "aboard") pages.write(this.person(who, "aboard"));
    if (!boat.crew.has(who)) {
      boat.crew.set(who, this.world.now);
      this.beginStay(who, boat, pages.saidOf(this.id(who))?.stays.at(-1)?.from);
    }
    this.takenOff.delete(`${who} ${name}`);
    this.tell(who, name, deviceOf);
    for (const fact of this.unsent.filter(({ by, boat }) => by === who && boat === name))
      this.put(who, `c:${name}`, fact);
  }

  /** Their phones are still of the seller's crew. */
  writeOn(name: string): void {
    const boat = this.boat(name);
    const former = [...boat.stays.keys()].filter((who) => !this.world.isOf(who, boat) && this.world.people.has(who));
    if (former.length > 0)
      this.unsent = [...this.unsent, this.fact({ kind: "line", by: this.any(former), boat: name })];
  }

  private person = (who: string, word: Word["word"]): Word => ({ account: this.id(who), word, at: this.world.now });

  /** A device tells the backend what its crew said of people so many changes ago. */
  private tell(who: string, name: string, deviceOf: DeviceOf, ago = 0): void {
    const pages = this.pagesOf(name, deviceOf);
    const seat = deviceOf(who, name);
    const { key: p_proof, people: p_people } = pages.tell(seat.p_device, ago);
    this.ask(who, "crew_people", { ...seat, p_crew: pages.id, p_proof, p_people });
  }

  /**
   * One that slept tells first what it has, under the key that it had last or a later one. Where the backend never heard of that,
   * and has a later one since, the device got this one before it tells.
   */
  private tellLate(who: string, name: string, deviceOf: DeviceOf): void {
    const { p_device } = deviceOf(who, name);
    const pages = this.pagesOf(name, deviceOf);
    const ago = pages.agoFor(p_device, this.random.whole(1, 6));
    const { key } = pages.version(ago);
    const mayTell = this.backend.db.get(
      `SELECT 1 FROM seats JOIN crew_proofs AS held USING (vessel, proof)
      WHERE vessel = :name AND device = :p_device AND proof <= :key AND (
        :key IN (SELECT proof FROM crew_proofs WHERE vessel = :name)
        OR :key > (SELECT max(proof) FROM crew_proofs AS heard WHERE heard.vessel = :name AND heard.crew = held.crew))`,
      { name, p_device, key },
    );
    if (mayTell) this.isTaken(() => this.tell(who, name, deviceOf, ago));
  }

  /** Whoever is aboard lets them in, to one of her crews or to both. */
  async invite(who: string, name: string): Promise<void> {
    const { owner, crew } = this.boat(name);
    const [by] = crew.keys();
    if (by === undefined || by === who || owner === who) return;
    if (owner !== null && this.secondCrews.has(name) && this.chance(0.5)) this.inviteToSecond(who, name);
    if (this.letIn(by, who, name, this.seat)) await this.goOn(name, by);
    else this.tell(by, name, this.seat);
  }

  /** Answers whether the crew has a new key for it: who had left gets one. */
  private letIn(by: string, who: string, name: string, deviceOf: DeviceOf): boolean {
    const pages = this.pagesOf(name, deviceOf);
    const word = () => pages.saidOf(this.id(who))?.word;
    if (word() === "aboard") {
      // Without a seat their device did.
      pages.write(this.person(who, "left"));
      this.claim(by, name, deviceOf);
    }
    const hadLeft = word() === "left";
    pages.write(this.person(who, "aboard"), hadLeft ? this.madeKey() : undefined);
    return hadLeft;
  }

  /** The owner's new phone goes aboard alone, or is there. */
  goAlone(name: string): void {
    const { owner } = this.boat(name);
    if (owner === null) return;
    if (!this.secondCrews.has(name)) {
      this.secondCrews.set(name, new Set());
      this.pages.delete(`${name} 2`);
    }
    this.claim(owner, name, this.newPhone);
  }

  /** They come with another device. */
  inviteToSecond(who: string, name: string): void {
    const { owner } = this.boat(name);
    if (owner === null) return;
    this.goAlone(name);
    this.secondCrews.get(name)?.add(who);
    this.letIn(owner, who, name, this.newPhone);
    this.claim(owner, name, this.newPhone);
    this.claim(who, name, this.newPhone);
  }

  /** Anybody of the second crew takes them off. Others may sleep meanwhile. */
  takeOffSecond(who: string, name: string): void {
    const [boat, mates] = [this.boat(name), this.secondCrews.get(name)];
    if (!mates?.has(who) || boat.owner === null) return;
    const by = this.any([boat.owner, ...mates].filter((mate) => mate !== who));
    this.pagesOf(name, this.newPhone).write(this.person(who, "off"), this.madeKey());
    this.isOff(who, name, this.newPhone);
    this.claim(by, name, this.newPhone);
    for (const mate of mates) if (this.chance(0.5)) this.claim(mate, name, this.newPhone);
  }

  /** Anybody aboard takes them off, also while her owner's devices sleep; else the owner does from ashore. */
  async takeOff(who: string, name: string): Promise<void> {
    const { crew, owner } = this.boat(name);
    const mates = [...crew.keys()].filter((mate) => mate !== who);
    const by = mates.length > 0 ? this.any(mates) : owner;
    if (by === null) return;
    if (this.chance(0.5)) this.bringHelper(who, name);
    this.pagesOf(name).write(this.person(who, "off"), this.madeKey());
    if (this.chance(0.5)) this.bringKeyBetween(who, name, by);
    this.isOff(who, name, this.seat);
    await this.goOn(name, by);
  }

  /** Somebody aboard lets another account in, of which only they tell. */
  private bringHelper(who: string, name: string): void {
    const { key: p_proof } = this.pagesOf(name);
    this.ask(HELPER, "claim_boat", { ...this.tablet(HELPER, name), p_name: name, p_proof, p_captain: false });
    const p_people = [{ account: this.id(HELPER), word: "aboard", stays: [{ from: this.world.now, until: null }] }];
    this.isTaken(() => this.ask(who, "crew_people", { ...this.seat(who, name), p_crew: "made up", p_proof, p_people }));
  }

  /** The backend hears of the crew's next key, then of another one by who is taken off, and only then who that is. */
  private bringKeyBetween(who: string, name: string, by: string): void {
    this.ask(by, "crew_device_seat", { ...this.seat(by, name), p_proof: this.pagesOf(name).key });
    const claim = { ...this.seat(who, name), p_name: name, p_proof: this.madeKey(), p_captain: false };
    this.ask(who, "claim_boat", claim);
  }

  /** `deviceOf`: of the crew that did it; null: none did. */
  isOff(who: string, name: string, deviceOf: DeviceOf | null): void {
    this.secondCrews.get(name)?.delete(who);
    this.boat(name).crew.delete(who);
    this.endStay(who, this.boat(name));
    this.takenOff.set(`${who} ${name}`, deviceOf ? this.pagesOf(name, deviceOf).key : "");
  }

  /** On the device in their hand, people block somebody: off their boats is who is not of the crew there, or left before. */
  holdsOff(who: string, other: string): readonly string[] {
    for (const [name, { owner, crew, stays }] of this.world.boats)
      if (owner === who && !crew.has(other) && stays.has(other)) this.takenOff.set(`${other} ${name}`, "");
    const boats = [...this.world.boats].filter(([, { owner, crew }]) => owner === who && crew.has(other));
    return boats.flatMap(([name, { crew }]) => {
      if (!crew.has(who)) return name;
      const second = this.chance(0.5) ? this.secondCrews.get(name) : undefined;
      this.claim(who, name, second ? this.newPhone : this.seat);
      return second && !second.has(other) ? name : [];
    });
  }

  /** Her owner's lasts until she is sold, ashore too. */
  beginStay(who: string, { stays }: Boat, from = this.world.now): void {
    const before = stays.get(who) ?? [];
    if (before.at(-1)?.until !== Infinity) stays.set(who, [...before, { from, until: Infinity }]);
  }

  endStay(who: string, { stays }: Boat): void {
    const until = this.world.now;
    stays.set(
      who,
      (stays.get(who) ?? []).map((stay) => (stay.until === Infinity ? { ...stay, until } : stay)),
    );
  }

  /** A new one for each. */
  launch(owner: string): void {
    const name = `${owner}'s`;
    this.world.boats.set(name, {
      ...{
        owner,
        crew: new Map(),
        stays: new Map(),
        sold: new Map(),
        soldAt: 0,
        share: "nearby",
        friendsAt: 0,
        sharedAt: 0,
      },
      ...{ flotillaAt: null, lon: BAYS[0], where: null, last: null },
    });
    this.ids.boats.push(name);
    this.claim(owner, name);
  }

  /** Of two that follow soon the backend may hear the second alone. */
  async changeKey(name: string, by: string): Promise<void> {
    if (this.chance(0.3)) this.pagesOf(name).goOn(this.madeKey());
    this.pagesOf(name).goOn(this.madeKey());
    await this.goOn(name, by);
  }

  /** The crew has a new key, of which some hear later. */
  async goOn(name: string, by: string): Promise<void> {
    const boat = this.boat(name);
    const others = [...boat.crew.keys()].filter((who) => who !== by);
    if (boat.crew.has(by)) this.claim(by, name, this.seat, this.chance(0.5));
    else await this.claimLate(by, name);
    for (const who of others) if (this.chance(0.5)) this.claim(who, name, this.seat, this.chance(0.5));
    if (by === boat.owner) this.wakeTablet(by, name);
  }

  /** It sleeps mostly, and its page tells of each key once there is another. Its core may have told of that one. */
  private wakeTablet(owner: string, name: string): void {
    const [before = "", last = before] = this.pagesOf(name).keys.slice(-2);
    const tablet = this.tablet(owner, name);
    if (this.chance(0.5)) this.ask(owner, "crew_device_seat", { ...tablet, p_proof: last });
    const isHeard = this.backend.db.get("SELECT 1 FROM crew_proofs WHERE proof = :before", { before }) !== undefined;
    for (const p_proof of isHeard ? [before] : [before, last]) {
      const claim = { ...tablet, p_name: name, p_proof, p_captain: true };
      if (this.ask(owner, "claim_boat", claim) !== true) throw new Error(`${owner}'s tablet is not aboard ${name}`);
    }
    this.tellLate(owner, name, this.tablet);
  }

  /** With all devices. One of them may be switched off, and has its seat still. */
  async leave(who: string, name: string): Promise<void> {
    const boat = this.boat(name);
    const isOwner = boat.owner === who;
    const mates = this.secondCrews.get(name);
    const [mate] = [...boat.crew.keys()].filter((one) => one !== who);
    const asleep = mate !== undefined && !isOwner && this.chance(0.5) ? this.tablet(who, name) : null;
    if (asleep) {
      const claim = { ...asleep, p_name: name, p_proof: this.pagesOf(name).key, p_captain: false };
      this.ask(who, "claim_boat", claim);
    }
    for (const device of this.devices(who, name))
      if (device.p_device !== asleep?.p_device) this.ask(who, "release_boat", device);
    mates?.delete(who);
    boat.crew.delete(who);
    if (!isOwner) this.endStay(who, boat);
    // Nobody else makes keys for the second crew.
    if (isOwner) for (const one of mates ?? []) this.ask(one, "release_boat", this.newPhone(one, name));
    if (isOwner) this.secondCrews.delete(name);
    if (mate === undefined) return;
    this.pagesOf(name).write(this.person(who, "left"), this.madeKey());
    await this.goOn(name, mate);
  }

  /** Once or twice, all of it without internet, as is what a mate wrote meanwhile. Who is of a second crew stays aboard with that. */
  async comeBackUnheard(who: string, name: string, mate: string): Promise<void> {
    const { world } = this;
    const boat = this.boat(name);
    const staysAboard = this.secondCrews.get(name)?.has(who) === true;
    const written: number[] = [];
    for (let times = this.any([1, 2]); times > 0; times -= 1) {
      if (!staysAboard) this.endStay(who, boat);
      this.pagesOf(name).write(this.person(who, staysAboard ? "left" : this.any(["left", "off"])), this.madeKey());
      written.push(world.now + HOUR_MS, world.now + 13 * HOUR_MS);
      world.now += 12 * HOUR_MS;
      this.pagesOf(name).write(this.person(who, "aboard"), this.madeKey());
      if (!staysAboard) this.beginStay(who, boat);
      world.now += 2 * HOUR_MS;
    }
    for (const at of written) this.write(mate, `c:${name}`, this.fact({ kind: "line", by: mate, boat: name, at }));
    await this.goOn(name, mate);
    this.claim(who, name);
  }

  /** The buyer's crew has a new key. It may be the one that he was of, whose document tells of the seller still. */
  changeOwner(seller: string, buyer: string, name: string): void {
    const pages = this.pagesOf(name);
    this.secondCrews.delete(name);
    this.takenOff.set(`${seller} ${name}`, "");
    const isAboard = this.boat(name).crew.has(buyer);
    if (isAboard && this.chance(0.5)) this.claim(buyer, name);
    if (isAboard && this.chance(0.5)) {
      const staying = [seller, buyer].map(this.id);
      // Without a seat their devices did.
      for (const { account, word } of pages.version(0).people)
        if (word === "aboard" && !staying.includes(account)) pages.write({ account, word: "left", at: this.world.now });
      pages.goOn(this.madeKey());
    } else this.pages.set(name, new CrewPages(this.madeKey(), pages.keys));
    if (isAboard) this.claim(buyer, name);
  }

  /** Who was taken off comes aboard by no key that they had, also if it is still the crew's. The last ones are the newest. */
  oldKeys(who: string, name: string): readonly string[] {
    const { keys } = this.pagesOf(name);
    const next = this.takenOff.get(`${who} ${name}`);
    if (next === undefined) return keys.slice(0, -1);
    // Another crew may still give them each of its keys.
    const second = this.secondCrews.has(name) ? this.pagesOf(name, this.newPhone).keys : [];
    return [second, keys].flatMap((all) => all.slice(0, all.includes(next) ? all.indexOf(next) : undefined));
  }

  sail(name: string): void {
    const boat = this.boat(name);
    const [who = ""] = boat.crew.keys();
    const teller = this.world.people.get(who);
    boat.where = movedTo(boat.lon, this.world.now, boat.where ?? teller?.where ?? null);
    if (teller) teller.where = movedTo(boat.lon, this.world.now, teller.where);
    const isDoubted = !this.world.isBelieved(boat.where);
    const fact = this.fact({ kind: "place", by: who, boat: name, isDoubted });
    boat.last = fact;
    const [lon, lat, fixed_at] = [boat.lon, latitude(fact), new Date(this.world.now).toISOString()];
    const fix = {
      tier: 2,
      lon,
      lat,
      heading: null,
      speed: 0,
      fixed_at,
      track: [[lon, lat, this.world.now]],
      takeover: true,
    };
    const saved = this.ask(who, "boat_live_save", { ...this.seat(who, name), p_publish: fix, p_meta: null });
    if ((saved as { held: boolean }).held !== true) throw new Error(`${who} cannot tell where ${name} is`);
    const p_samples = [{ sample_at: fixed_at, lon, lat }];
    this.ask(who, "publish_boat_instrument_samples", { ...this.seat(who, name), p_samples });
  }

  write(who: string, thread: string, fact: Fact): void {
    if (this.put(who, thread, fact).length !== 1) throw new Error(`${who} cannot write to ${thread}`);
  }

  /** Answers what the backend took. */
  private put(who: string, thread: string, fact: Fact): readonly object[] {
    const line = {
      id: randomUUID(),
      thread,
      sender: this.id(who),
      body: words(fact),
      sent_at: new Date(fact.at).toISOString(),
    };
    return (this.ask(who, "chat_put", { p_msgs: [line] }) as { stored: readonly object[] }).stored;
  }

  remember(of: keyof Ids, id: string, whose: string): string {
    this.ids[of].push(id);
    this.whose.set(id, whose);
    return id;
  }

  listId = (owner: string): string => this.listOf.get(owner) ?? "";
  get quay(): string {
    return this.ids.places[0] ?? "";
  }
  get fleet(): string {
    return this.ids.flotillas[0] ?? "";
  }
  get scene(): World {
    return this.world;
  }

  /** It ends with its last boat, and with the account of who leads it. */
  hasFleet(): boolean {
    const isThere = this.backend.perform(({ db }) => db.get("SELECT 1 FROM flotillas")) !== undefined;
    if (!isThere) for (const boat of this.world.boats.values()) boat.flotillaAt = null;
    return isThere;
  }

  remove(who: string, table: string, query: object): void {
    const served = TABLES.get(table);
    const text = JSON.stringify(query);
    if (served) this.backend.perform((asked) => removeRows(table, served, text, { ...asked, me: this.id(who) }));
  }

  /** A row that the devices of an account keep the same. */
  store(who: string, table: string, row: object): void {
    this.backend.perform((asked) => TABLES.get(table)?.insert?.(row, { ...asked, me: this.id(who) }));
  }

  chance = (probability: number): boolean => this.random.chance(probability);

  /** An account is gone, with all that was its own. */
  forget(who: string): void {
    const { world } = this;
    const isTheirs = (pair: string) => pair.split(" ").includes(who);
    world.people.delete(who);
    world.lists.delete(who);
    for (const members of world.lists.values()) members.delete(who);
    for (const pair of world.friends.keys()) if (isTheirs(pair)) world.friends.delete(pair);
    for (const pair of world.blocks) if (isTheirs(pair)) world.blocks.delete(pair);
    world.links = world.links.filter(({ by }) => by !== who);
    world.facts = world.facts.filter(({ by, kind }) => by !== who || REMAIN.has(kind));
    for (const boat of world.boats.values()) {
      if (boat.owner === who) {
        boat.owner = null;
        // The owners brought her to it.
        boat.flotillaAt = null;
      }
      boat.crew.delete(who);
    }
    for (const mates of this.secondCrews.values()) mates.delete(who);
    this.forgetBoats();
    this.hasFleet();
  }

  /** Nobody is left who could look after them. */
  forgetBoats(): void {
    const { boats, gone } = this.world;
    for (const [name, boat] of boats) {
      if (boat.owner === null && boat.crew.size === 0 && boats.delete(name)) gone.set(name, boat);
    }
  }
}

type DeviceOf = (who: string, boat: string) => { readonly p_vessel: string; readonly p_device: string };

interface Cast {
  readonly who: string;
  readonly other: string;
  /** Any one. */
  readonly boat: string;
}

/** What happens often, and mostly on these boats. */
const ON_BOATS: Readonly<Record<string, (who: string, boat: Boat) => boolean>> = {
  "comes aboard": (who, { crew }) => !crew.has(who),
  "is taken off": (who, { crew, owner }) => crew.has(who) && owner !== who,
  "takes off a guest without an account from": (who, { crew }) => crew.has(who) && crew.size > 1,
  "leaves and comes back unheard to": (who, { crew, owner }) => crew.has(who) && owner !== who,
  "is invited to a second crew of": (who, { crew, owner }) => crew.has(who) && owner !== who,
  "is taken off the second crew of": (who, { crew, owner }) => crew.has(who) && owner !== who,
  "goes aboard alone with a new phone, and may block a mate of": (who, { owner, crew }) =>
    owner === who && crew.size > 1,
  sells: (who, { owner, crew }) => owner === who && crew.size > 1,
};

/** Those that can't happen just then do nothing. */
const DOINGS: Readonly<Record<string, (life: Life, cast: Cast) => void | Promise<void>>> = {
  befriends(life, { who, other }) {
    const { scene } = life;
    if (scene.isBlocked(who, other) || scene.friends.has(`${who} ${other}`)) return;
    const { token } = life.ask(who, "create_friend_invite", {}) as { token: string };
    life.ask(other, "accept_friend_invite", { invite_token: token });
    for (const pair of [`${who} ${other}`, `${other} ${who}`]) scene.friends.set(pair, scene.now);
  },
  unfriends(life, { who, other }) {
    const both = ["requester_id", "addressee_id"].map((side) => [side, "in", [life.id(who), life.id(other)]]);
    life.remove(who, "friendships", { where: both });
    for (const pair of [`${who} ${other}`, `${other} ${who}`]) life.scene.friends.delete(pair);
  },
  blocks(life, { who, other }) {
    for (const name of life.holdsOff(who, other)) life.isOff(other, name, null);
    life.ask(who, "block_person", { p_user: life.id(other) });
    life.scene.blocks.add(`${who} ${other}`);
    life.scene.lists.get(who)?.delete(other);
    life.scene.lists.get(other)?.delete(who);
  },
  unblocks(life, { who, other }) {
    const { scene } = life;
    life.ask(who, "unblock_person", { p_user: life.id(other) });
    if (!scene.blocks.delete(`${who} ${other}`)) return;
    for (const pair of [`${who} ${other}`, `${other} ${who}`])
      if (scene.friends.has(pair)) scene.friends.set(pair, scene.now);
  },
  follows(life, { who, other }) {
    if (life.scene.isBlocked(who, other)) return;
    life.ask(who, "follow_person", { p_user: life.id(other) });
  },
  "takes another name than": (life, { who }) => life.rename(who),
  "shows the page, or no longer, to"(life, { who }) {
    const person = life.scene.people.get(who);
    if (!person) return;
    person.isShown = !person.isShown;
    life.ask(who, "profile_shown", { p_all: person.isShown });
  },
  "chooses who sees"(life, { who, boat: name }) {
    const boat = life.boat(name);
    if (boat.owner !== who && !(boat.owner === null && boat.crew.has(who))) return;
    const before = boat.share;
    boat.share = life.any(SHARES);
    life.ask(who, "set_boat_sharing", { p_vessel: name, p_share: boat.share });
    if (isSeenBy(boat.share, before)) return;
    boat.sharedAt = life.scene.now;
    if (before === "crew") boat.friendsAt = life.scene.now;
  },
  async "comes aboard"(life, { who, boat }) {
    const { crew, owner } = life.boat(boat);
    // Somebody of her crew lets them in.
    if (crew.size === 0 && owner !== who) return;
    if (!crew.has(who)) await life.invite(who, boat);
    const [mate] = crew.keys();
    if (mate !== undefined && life.chance(0.5)) {
      // Without internet the seat is taken later.
      DOINGS["writes to the crew of"]?.(life, { who: mate, other: who, boat });
      life.scene.now += 12 * HOUR_MS;
    }
    life.claim(who, boat);
  },
  async "is taken off"(life, { who, boat }) {
    const { crew, owner } = life.boat(boat);
    if (crew.has(who) && owner !== who) await life.takeOff(who, boat);
  },
  /** Nobody here loses anything by it, also who sleeps. */
  async "takes off a guest without an account from"(life, { who, boat }) {
    if (life.boat(boat).crew.has(who)) await life.changeKey(boat, who);
  },
  "goes aboard alone with a new phone, and may block a mate of"(life, { who, boat }) {
    const { crew, owner } = life.boat(boat);
    if (owner !== who || !crew.has(who)) return;
    life.goAlone(boat);
    const mates = [...crew.keys()].filter((mate) => mate !== who);
    if (mates.length > 0 && life.chance(0.5)) DOINGS.blocks?.(life, { who, other: life.any(mates), boat });
  },
  "is invited to a second crew of"(life, { who, boat: name }) {
    const { owner, crew } = life.boat(name);
    if (owner !== null && owner !== who && crew.has(owner) && crew.has(who)) life.inviteToSecond(who, name);
  },
  "is taken off the second crew of": (life, { who, boat }) => life.takeOffSecond(who, boat),
  async leaves(life, { who, boat: name }) {
    const boat = life.boat(name);
    if (!boat.crew.has(who) || (boat.owner !== who && boat.crew.size < 2)) return;
    await life.leave(who, name);
  },
  async "leaves and comes back unheard to"(life, { who, boat: name }) {
    const { owner, crew } = life.boat(name);
    const [mate] = [...crew.keys()].filter((one) => one !== who);
    if (owner !== who && crew.has(who) && mate !== undefined) await life.comeBackUnheard(who, name, mate);
  },
  "loses the phone, and not to": (life, { who }) => life.changePhone(who, null),
  "gives the old phone to": (life, { who, other }) => life.changePhone(who, other),
  sells(life, { who, other, boat: name }) {
    const boat = life.boat(name);
    if (boat.owner !== who) return;
    const isSold = life.isTaken(() => life.ask(who, "vessel_hand_over", { p_vessel: name, p_to: life.id(other) }));
    if (isSold === life.scene.isBlocked(who, other))
      throw new Error(`${name} is ${isSold ? "" : "not "}given to ${other}`);
    if (!isSold) return;
    const { now } = life.scene;
    for (const mate of boat.stays.keys()) if (mate !== other) life.endStay(mate, boat);
    boat.sold.set(who, boat.stays.get(who) ?? []);
    Object.assign(boat, {
      owner: other,
      share: "crew",
      sharedAt: now,
      friendsAt: now,
      flotillaAt: null,
      soldAt: now,
    });
    for (const mate of [...boat.crew.keys()]) if (mate !== other) boat.crew.delete(mate);
    life.beginStay(other, boat);
    life.scene.links = life.scene.links.filter((link) => link.boat !== name);
    // No device tells of its crew in the same millisecond.
    life.scene.now += 1;
    life.changeOwner(who, other, name);
    life.writeOn(name);
    life.hasFleet();
  },
  "shares a link to"(life, { who, boat: name }) {
    if (life.boat(name).owner !== who) return;
    const isWhole = life.chance(0.5);
    const from = isWhole ? { p_from: "all", p_since: null } : { p_from: "since", p_since: life.scene.now };
    const args = { p_vessel: name, p_start: 0, ...from };
    const { id, token } = life.ask(who, "live_share_create", args) as Record<"id" | "token", string>;
    life.remember("links", id, name);
    life.remember("tokens", token, name);
    life.scene.links.push({ boat: name, by: who, at: life.scene.now, isWhole });
  },
  "brings to the flotilla"(life, { who, boat: name }) {
    const boat = life.boat(name);
    const lastAboard = [...life.scene.boats].filter(([, { crew }]) => crew.has(who));
    if (boat.owner !== who || boat.flotillaAt !== null || lastAboard.length !== 1 || !boat.crew.has(who)) return;
    if (!life.hasFleet()) return;
    life.ask(who, "flotilla_join", { p_code: life.fleet });
    boat.flotillaAt = life.scene.now;
  },
  "writes to the crew of"(life, { who, boat: name }) {
    const boat = life.boat(name);
    if (!boat.crew.has(who)) return;
    // What was written at sea comes later.
    const { now } = life.scene;
    const from = boat.stays.get(who)?.at(-1)?.from ?? now;
    const at = life.chance(0.5) ? now : Math.max(from, now - life.any([1, 12, 48]) * HOUR_MS);
    life.write(who, `c:${name}`, life.fact({ kind: "line", by: who, boat: name, at }));
  },
  "writes to the flotilla"(life, { who }) {
    if (!life.hasFleet() || !life.scene.isInFlotilla(who)) return;
    life.write(who, `f:${life.fleet}`, life.fact({ kind: "flotilla", by: who }));
  },
  "writes to"(life, { who, other }) {
    if (life.scene.isBlocked(who, other)) return;
    const fact = life.fact({ kind: "direct", by: who, to: other });
    const args = {
      p_id: randomUUID(),
      p_to: life.id(other),
      p_body: words(fact),
      p_sent_at: new Date(fact.at).toISOString(),
    };
    if ("refused" in (life.ask(who, "chat_send", args) as object)) life.scene.facts.pop();
  },
  "writes for everybody"(life, { who }) {
    const spot = life.fact({ kind: "spot", by: who });
    const at = { p_lon: -30, p_lat: latitude(spot) };
    const entry = { p_aboard: null, p_title: words(life.fact({ kind: "entry", by: who })), p_photos: [] };
    life.ask(who, "log_entry_add", { p_id: life.remember("entries", randomUUID(), who), ...entry, ...at });
    const p_title = words(life.fact({ kind: "post", by: who }));
    const post = { p_kind: "question", p_lon: -30, p_lat: 46.8, p_title };
    life.ask(who, "map_post_add", { p_id: life.remember("posts", randomUUID(), who), ...post });
  },
  "notes for the list"(life, { who }) {
    const fact = life.fact({ kind: "note", by: who }, ({ kind, by }) => kind === "note" && by === who);
    life.ask(who, "list_change", { p_id: life.listId(who), p_notes: [{ place: life.quay, note: words(fact) }] });
  },
  "shares the list with"(life, { who, other }) {
    if (!life.scene.friends.has(`${who} ${other}`)) return;
    const share = { p_list: life.listId(who), p_user: life.id(other), p_role: "view" };
    // Friends who blocked one another are friends again afterwards, and share nothing until then.
    if (life.isTaken(() => life.ask(who, "list_share", share)) && !life.scene.isBlocked(who, other))
      life.scene.lists.get(who)?.add(other);
  },
  "begins a voyage with"(life, { who, boat: name }) {
    const { now } = life.scene;
    if (!life.boat(name).crew.has(who)) return;
    const id = life.remember("trips", randomUUID(), who);
    life.store(who, "trips", { id, vessel_id: name, start_ms: now, updated_at: new Date(now).toISOString() });
  },
  "ends a voyage with"(life, { who, boat: name }) {
    const boat = life.boat(name);
    if (!boat.crew.has(who)) return;
    const { now } = life.scene;
    const fact = life.fact({ kind: "voyage", by: who, boat: name, lon: boat.lon });
    // It may have begun before they came aboard.
    const start_ms = Math.max(boat.soldAt, now - life.any([MINUTE_MS / 2, 24 * HOUR_MS]));
    life.store(who, "trips", {
      ...{ id: life.remember("trips", randomUUID(), who), vessel_id: name, start_ms, end_ms: now },
      ...{
        sketch: [
          [-40, 40],
          [boat.lon, latitude(fact)],
        ],
        updated_at: new Date(now).toISOString(),
      },
    });
  },
  "sails on with"(life, { boat: name }) {
    const boat = life.boat(name);
    if (boat.crew.size === 0) return;
    life.scene.now += 12 * HOUR_MS;
    boat.lon = life.any(BAYS);
  },
  "is said to be suddenly elsewhere with"(life, { boat: name }) {
    if (life.boat(name).crew.size > 0) life.boat(name).lon = life.any(BAYS);
  },
  "changes the settings of"(life, { who, boat: name }) {
    if (!life.scene.looksAfter(who, life.boat(name))) return;
    const isOld = ({ kind, boat }: Fact) => kind === "setting" && boat === name;
    const p_values = { note: words(life.fact({ kind: "setting", by: who, boat: name }, isOld)) };
    life.ask(who, "set_boat_settings", { p_vessel: name, p_base: null, p_values });
  },
  "waits a day with": (life) => {
    life.scene.now += 24 * HOUR_MS;
  },
  "deletes the account"(life, { who }) {
    if (life.scene.people.size < NAMES.length || life.chance(0.7)) return;
    life.ask(who, "delete_my_account", {});
    life.forget(who);
  },
};
