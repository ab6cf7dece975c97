// The crew's anchors. Each drop has an entry under a name of its own, and one that ended never stands again.
import { stableStringify } from "../../../canonicalText.ts";
import { isRecord } from "../../../json.ts";
import { parseSharedAnchor, type SharedAnchor } from "../../anchor/sharedAnchor.ts";
import { randomId } from "../randomId.ts";
import { cell, type DocCell, newerCell, newerOptionalCell } from "./cell.ts";
import { compareHlc, tickHlc } from "./hlc.ts";

/** The anchor as it is set, or its end. */
export type AnchorEntry = SharedAnchor | AnchorEnd;

/** `replacedBy`: the name of the one that was dropped in its place. */
export type AnchorEnd = "raised" | { readonly replacedBy: string };

/** By name. */
export type AnchorEntries = Readonly<Record<string, DocCell<AnchorEntry>>>;

/** As a document holds them. */
export interface CrewAnchors {
  /** Absent in what older builds write: they know `anchor` alone. */
  readonly anchors?: AnchorEntries;
  /** The crew's anchor: the latest that stands. Null inside the cell: none does. */
  readonly anchor?: DocCell<SharedAnchor | null>;
}

export interface NamedAnchor extends DocCell<SharedAnchor> {
  readonly name: string;
}

/** Who was away for longer than that many drops may bring back the first of them. */
export const ENDED_KEPT = 32;
/** When it was set; and since clocks are wrong, and two may drop at once, something that nobody else has. */
const NAME = /^-?[\d.e+-]{1,30}(:[\da-z]{1,24})?$/;

export const newAnchorName = (c: { rand(count: number): Uint8Array }, { setAt }: SharedAnchor): string =>
  `${setAt}:${randomId(c, 4)}`;

export const isAnchorName = (value: unknown): value is string => typeof value === "string" && NAME.test(value);

export const isEnd = (entry: AnchorEntry): entry is AnchorEnd => entry === "raised" || "replacedBy" in entry;

export function parseAnchorEntry(value: unknown): AnchorEntry | undefined {
  if (value === "raised") return value;
  if (isRecord(value) && isAnchorName(value.replacedBy)) return { replacedBy: value.replacedBy };
  return parseSharedAnchor(value);
}

// ---- what stands

/** Entries never change, so what is asked in every step is worked out once. */
const standingOf = new WeakMap<AnchorEntries, readonly NamedAnchor[]>();

/** The latest first. */
export function standingAnchors({ anchors = NONE }: CrewAnchors): readonly NamedAnchor[] {
  const known = standingOf.get(anchors);
  if (known) return known;
  const standing = Object.entries(anchors)
    .flatMap(([name, { v, at, by }]) => (isEnd(v) ? [] : [{ name, v, at, by }]))
    .sort((a, b) => b.v.setAt - a.v.setAt || (a.name < b.name ? 1 : -1));
  standingOf.set(anchors, standing);
  return standing;
}

const NONE: AnchorEntries = {};

/** How the anchor of that name ended; nothing while it stands, or when nobody knows it. */
export function anchorEnd({ anchors = NONE }: CrewAnchors, name: string): DocCell<AnchorEnd> | undefined {
  const entry = anchors[nameIn(anchors, name)];
  return entry && isEnd(entry.v) ? (entry as DocCell<AnchorEnd>) : undefined;
}

// ---- joining two copies

/** Both come to the same, whichever is first. */
export function mergeAnchors(a: CrewAnchors, b: CrewAnchors): CrewAnchors {
  const latest = newerOptionalCell(a.anchor, b.anchor);
  let anchors = a.anchors ?? NONE;
  for (const [name, entry] of Object.entries(b.anchors ?? NONE)) anchors = withEntry(anchors, name, entry);
  if (latest && !(latest === a.anchor ? a : b).anchors) anchors = withOlderWord(anchors, latest);
  anchors = bounded(withWholeNames(anchors));
  const anchor = crewsAnchor(anchors, latest);
  return anchor ? { anchors, anchor } : {};
}

/** An end counts against every change, for ever. Of two changes, or two ends, the later one does. */
function withEntry(anchors: AnchorEntries, name: string, entry: DocCell<AnchorEntry>): AnchorEntries {
  const held = Object.hasOwn(anchors, name) ? anchors[name] : undefined;
  const isHeldEnd = held !== undefined && isEnd(held.v);
  const merged = held && isHeldEnd === isEnd(entry.v) ? newerCell(held, entry) : isHeldEnd ? held : entry;
  return merged === held ? anchors : { ...anchors, [name]: merged };
}

/** What an older build wrote last: its Raise is meant for all that was set before. */
function withOlderWord(anchors: AnchorEntries, { v, at, by }: DocCell<SharedAnchor | null>): AnchorEntries {
  if (v) return withEntry(anchors, nameIn(anchors, `${v.setAt}`), { v, at, by });
  const before = standingAnchors({ anchors }).filter((anchor) => compareHlc(anchor.at, at) < 0);
  return before.reduce((ended, { name }) => withEntry(ended, name, { v: "raised", at, by }), anchors);
}

/** Older builds hand on an anchor without its name: then it is known by its time alone. */
const nameIn = (anchors: AnchorEntries, name: string): string =>
  Object.hasOwn(anchors, name) ? name : (Object.keys(anchors).find((whole) => whole.startsWith(`${name}:`)) ?? name);

/** One that came both ways is one. */
function withWholeNames(anchors: AnchorEntries): AnchorEntries {
  for (const [name, entry] of Object.entries(anchors)) {
    if (name.includes(":")) continue;
    const { [name]: _, ...others } = anchors;
    const whole = nameIn(others, name);
    if (whole !== name) return withWholeNames(withEntry(others, whole, entry));
  }
  return anchors;
}

/** The ends that came first are forgotten first. */
function bounded(anchors: AnchorEntries): AnchorEntries {
  const ended = Object.entries(anchors).filter(([, { v }]) => isEnd(v));
  if (ended.length <= ENDED_KEPT) return anchors;
  ended.sort(([a, { at }], [b, other]) => compareHlc(other.at, at) || (a < b ? 1 : -1));
  const forgotten = new Set(ended.slice(ENDED_KEPT).map(([name]) => name));
  return Object.fromEntries(Object.entries(anchors).filter(([name]) => !forgotten.has(name)));
}

/** Older builds take the latest cell: one that says otherwise than the entries is written anew, right after it. */
function crewsAnchor(anchors: AnchorEntries, latest: CrewAnchors["anchor"]): CrewAnchors["anchor"] {
  const [standing] = standingAnchors({ anchors });
  const v = standing?.v ?? null;
  if (latest && stableStringify(latest.v) === stableStringify(v)) return latest;
  const said =
    standing ?? Object.values(anchors).reduce<DocCell<AnchorEntry> | undefined>(newerOptionalCell, undefined);
  if (!said) return latest;
  const isLater = !latest || compareHlc(said.at, latest.at) > 0;
  return cell(v, isLater ? said.at : tickHlc(latest.at, 0), said.by);
}
