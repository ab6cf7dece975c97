// Copies of one crew's document alone, without frames or keys: written to at once, told late, twice or never.
import { stableStringify } from "../../src/canonicalText.ts";
import { standingAnchors } from "../../src/watch/crew/document/crewAnchors.ts";
import type { CrewDoc } from "../../src/watch/crew/document/crewDoc.ts";
import { docParts } from "../../src/watch/crew/document/docParts.ts";
import {
  applyCrewDocUpdate,
  type CrewDocUpdate,
  createCrewDoc,
  type DocPatch,
  makeCrewDocUpdate,
} from "../../src/watch/crew/document/docUpdate.ts";
import { type Hlc, observeHlc, tickHlc } from "../../src/watch/crew/document/hlc.ts";
import { latestDocHlc, mergeCrewDocs, seedCrewAnchor } from "../../src/watch/crew/document/mergeDocs.ts";
import { parseCrewDoc } from "../../src/watch/crew/document/readCrewDoc.ts";
import { SeededRandom } from "../made/seededRandom.ts";

export interface DocumentRun {
  /** What broke; null when nothing did. */
  readonly failure: string | null;
  /** All that was done. */
  readonly story: readonly string[];
}

const T0 = 1_750_000_000_000;
const WRITES = { least: 4, most: 24 } as const;
/** Copies that differ after each has told all others so often will never agree. */
const ROUNDS_MAX = 4;

interface Copy {
  readonly id: string;
  /** How far its wall clock is off. */
  readonly offMs: number;
  doc: CrewDoc;
  clock: Hlc;
  seq: number;
  /** What its store holds: some of its last writes may be missing. */
  stored: Pick<Copy, "doc" | "clock" | "seq">;
  /** What was sent to it, and is not read yet. */
  inbox: CrewDocUpdate[];
}

/** The same seed gives the same run. */
export function documentWorld(seed: number): DocumentRun {
  const random = new SeededRandom(seed);
  const story: string[] = [];
  try {
    const copies = crewOfCopies(random);
    let t = T0;
    for (let i = random.whole(WRITES.least, WRITES.most); i > 0; i -= 1) {
      // Most writes lie so close that only their writers tell them apart.
      t += random.chance(0.8) ? random.whole(0, 1) : random.whole(0, 200_000);
      const copy = random.pick(copies);
      const chance = random.next();
      if (chance < 0.6) write(random, t, copy, copies, story);
      else if (chance < 0.9) read(random, t, copy, story);
      else if (chance < 0.97) tell(copy, [random.pick(copies)], t, story);
      else startAgain(copy, story);
    }
    agree(copies, t, story);
    return { failure: null, story };
  } catch (error) {
    return { failure: error instanceof Error ? error.message : String(error), story };
  }
}

type Copies = readonly [Copy, Copy, Copy];

function crewOfCopies(random: SeededRandom): Copies {
  const at: Hlc = { wall: T0, logical: 0, actor: "a" };
  let doc = createCrewDoc("crew", at, { id: "a", name: "Ann", label: "", kind: "", contacts: null });
  // Now and then a crew near all its limits.
  const others = random.chance(0.005) ? Array.from({ length: 62 }, (_, i) => `m${i}`) : [];
  for (const [i, id] of ["b", "c", ...others].entries()) {
    const status = i % 2 === 0 || i < 2 ? "active" : "left";
    const joined: DocPatch = { t: "member", id, name: id, joinedAt: { ...at, logical: i + 1 }, status };
    doc = applyCrewDocUpdate(doc, makeCrewDocUpdate("a", i + 1, { ...at, logical: i + 1 }, joined));
  }
  const copy = (id: string): Copy => {
    const offMs = random.chance(0.7) ? 0 : random.whole(-600_000, 600_000);
    const stored = { doc, clock: latestDocHlc(doc), seq: 0 };
    return { id, offMs, ...stored, stored, inbox: [] };
  };
  return [copy("a"), copy("b"), copy("c")];
}

function write(random: SeededRandom, t: number, copy: Copy, copies: Copies, story: string[]): void {
  const now = t + copy.offMs;
  if (random.chance(0.7)) copy.stored = { doc: copy.doc, clock: copy.clock, seq: copy.seq };
  if (random.chance(0.05)) {
    copy.doc = seedCrewAnchor(copy.doc, anchorAt(random, now), copy.id);
    copy.clock = observeHlc(copy.clock, latestDocHlc(copy.doc), now, copy.id);
    story.push(`${copy.id} takes its own anchor for the crew's`);
    return;
  }
  const patch = random.pick(PATCHES)(random, now, copy);
  const update = makeCrewDocUpdate(copy.id, copy.seq + 1, tickHlc(copy.clock, now, copy.id), patch);
  story.push(`${copy.id} writes ${JSON.stringify(update)}`);
  copy.doc = applyCrewDocUpdate(copy.doc, update);
  copy.clock = update.op.hlc;
  copy.seq += 1;
  for (const other of copies) {
    if (other === copy || random.chance(0.3)) continue;
    other.inbox.push(update);
    if (random.chance(0.1)) other.inbox.push(update);
  }
}

/** After that it may give a stamp for the second time, to another value. */
function startAgain(copy: Copy, story: string[]): void {
  story.push(`${copy.id} starts again after ${copy.seq - copy.stored.seq} lost writes`);
  Object.assign(copy, copy.stored);
}

/** Reads some of what was sent to it, in any order. */
function read(random: SeededRandom, t: number, copy: Copy, story: string[]): void {
  const [now, later]: [CrewDocUpdate[], CrewDocUpdate[]] = [[], []];
  for (const update of copy.inbox) (random.chance(0.7) ? now : later).push(update);
  copy.inbox = later;
  for (const update of random.chance(0.5) ? now : now.reverse()) {
    story.push(`${copy.id} reads ${update.op.id}`);
    copy.doc = applyCrewDocUpdate(copy.doc, update);
    copy.clock = observeHlc(copy.clock, update.op.hlc, t + copy.offMs, copy.id);
  }
}

/** Hands on the whole document, in parts. */
function tell(from: Copy, others: readonly Copy[], t: number, story: string[]): void {
  const parts = docParts(from.doc, "").map(({ doc }) => parseCrewDoc(JSON.parse(JSON.stringify(doc))) as CrewDoc);
  for (const to of others) {
    if (to === from) continue;
    story.push(`${from.id} tells ${to.id}`);
    to.doc = parts.reduce((doc, part) => mergeCrewDocs(doc, part), to.doc);
    to.clock = observeHlc(to.clock, latestDocHlc(to.doc), t + to.offMs, to.id);
  }
}

/** Each tells all others what it has, until all have the same. */
function agree(copies: Copies, t: number, story: string[]): void {
  checkOrder(copies[0], copies[1]);
  for (let round = 1; ; round += 1) {
    const texts = new Set(copies.map(({ doc }) => stableStringify(doc)));
    if (round === 1 || texts.size === 1) for (const text of texts) checkStored(text);
    if (texts.size === 1) return;
    if (round > ROUNDS_MAX) throw new Error(`the copies never agree:\n${[...texts].join("\n")}`);
    for (const from of copies) tell(from, copies, t, story);
  }
}

/** Two copies come to the same, whichever hears the other. */
function checkOrder(a: Copy, b: Copy): void {
  const texts = [mergeCrewDocs(a.doc, b.doc), mergeCrewDocs(b.doc, a.doc)].map(stableStringify);
  if (texts[0] !== texts[1]) throw new Error(`${a.id} and ${b.id} never agree:\n${texts.join("\n")}`);
}

/** What was stored must be the same when it is read again. */
function checkStored(text: string): void {
  const read = stableStringify(parseCrewDoc(JSON.parse(text)));
  if (read !== text) throw new Error(`a copy reads another document than it stored:\n${text}\n${read}`);
}

// ---- what is written

type MakePatch = (random: SeededRandom, now: number, copy: Copy) => DocPatch;

const anchorAt = (random: SeededRandom, setAt: number) => ({
  ...{ lat: 50, lon: -1, radiusM: random.whole(20, 22), setAt: random.chance(0.1) ? -1.5 : setAt },
});

const someone = (random: SeededRandom): string => random.pick(["a", "b", "c", "d", "m1", "m2"]);

const trackOf = (random: SeededRandom, now: number, copy: Copy) => {
  const id = random.pick(["t1", "t2", "t3"]);
  const start = now - random.whole(0, 3);
  return { id, start, by: copy.id, ...(random.chance(0.3) && { vessel: random.pick(["v1", "v2"]) }) };
};

const PATCHES: readonly [MakePatch, ...MakePatch[]] = [
  // As older builds write it.
  (random, now) => ({ t: "anchor", anchor: random.chance(0.3) ? null : anchorAt(random, now) }),
  (random, now, copy) => {
    const known = standingAnchors(copy.doc);
    const [last] = known;
    if (last && random.chance(0.3))
      return { t: "anchor", anchor: { ...last.v, radiusM: 25 }, name: last.name, ends: [] };
    const anchor = random.chance(0.3) ? null : anchorAt(random, now);
    const name = anchor && `${anchor.setAt}:${random.whole(1, 9)}`;
    return { t: "anchor", anchor, ...(name && { name }), ends: known.map((ended) => ended.name) };
  },
  (random) => ({ t: "captain", id: someone(random) }),
  (random) => ({ t: "captain-settings", values: { vesselId: "v1", draft: random.whole(1, 3), odd: [1] } }),
  (random) => ({ t: "epoch", n: random.whole(1, 2), keys: { [someone(random)]: { p: "", n: "", x: "" } } }),
  (random, now, copy) => ({ t: "track", track: trackOf(random, now, copy) }),
  (random, now, copy) => {
    const gaps = random.chance(0.3) ? [[now - random.whole(2, 5), now] as const] : [];
    return {
      t: "track",
      track: { ...trackOf(random, now, copy), end: now + random.whole(0, 2), endBy: copy.id, gaps },
    };
  },
  (random, now) => ({ t: "track-start", id: random.pick(["t1", "t2", "t3"]), start: now - random.whole(-5, 9) }),
  (random) => ({ t: "member", id: someone(random), status: random.pick(["active", "left", "removed"]) }),
  (random, now, copy) => {
    const joinedAt = tickHlc(copy.clock, now, copy.id);
    return { t: "member", id: someone(random), joinedAt, invitedBy: copy.id, status: "active", key: `${now}` };
  },
  (random, now, copy) => ({
    ...{ t: "member", id: copy.id, name: random.pick(["Ann", "Ben", ""]), alarm: random.pick([null, {}]) },
    swing: [{ ...SWING, set: copy.doc.anchor?.v?.setAt ?? now, cov: random.whole(1, 3) }],
    contacts: { methods: [{ kind: "vhf", value: "AB1", label: "" }], emergency: null },
  }),
  // No device of this build would write it, and none may keep it.
  (random, _, copy) => {
    const odd = random.pick<unknown>([5, "x".repeat(99), [[]], { off: 1 }, { wall: 1, logical: 1, actor: "x" }, null]);
    const cells = ["label", "watch", "silenced", "battery", "vessel", "camera", "status", "caps", "invitedBy"] as const;
    return { t: "member", id: copy.id, [random.pick(cells)]: odd };
  },
];

const SWING = {
  ...({ src: "own", lat: 50, lon: -1, m: 1, long: 0, run: 0, acc: null, last: 0, end: [50, -1] } as const),
  h: "AQAAAAU",
};
