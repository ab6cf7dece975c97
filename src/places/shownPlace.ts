// A place as one sailor sees it: with what she wrote about it herself, also while nobody else sees that.
import type { OutboxItem, OutboxState } from "../account/outboxItem.ts";
import { isRecord, type JsonRecord } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";
import { placeKindOf } from "./placeKinds.ts";
import type { PlaceRecord } from "./placeRecord.ts";

export interface OwnMark {
  /**
   * "check": a new place waits for a check; "change": a change of the own place does. "suggestion": a change of somebody
   * else's place waits for an answer. "unsent" and "failed": the backend does not have the write.
   */
  readonly why: "check" | "change" | "suggestion" | "unsent" | "failed";
  /** The write adds the place. */
  readonly added?: boolean;
  /** The outbox's item that waits or failed, and how it stands. */
  readonly item?: string;
  readonly state?: OutboxState;
}

export interface ShownPlace extends PlaceRecord {
  /** It shows something that others do not see yet. */
  readonly pending?: boolean;
  readonly own?: OwnMark;
}

/** The backend has never heard of it. Another write about a place that waits for a check has an id of its own. */
export const isUnsentAdd = ({ id, own }: Pick<ShownPlace, "id" | "own">): boolean => own?.item === id;

/** A change that the user suggested for another's place. */
export interface OwnSuggestion {
  readonly id: string;
  readonly fields: JsonRecord;
}

export interface PlaceStanding {
  readonly blocks: readonly string[];
  readonly reported: readonly string[];
  readonly places: readonly ShownPlace[];
  readonly suggestions: readonly OwnSuggestion[];
}

export const NO_STANDING: PlaceStanding = { blocks: [], reported: [], places: [], suggestions: [] };

/** An item of the outbox with how it stands. */
export interface WaitingWrite {
  readonly item: OutboxItem;
  readonly state: OutboxState | null;
  /** The backend has it, and has not told it back yet. */
  readonly isSent?: boolean;
}

/** As what the backend holds a write that it took. */
const SENT_AS: Readonly<Record<string, OwnMark>> = {
  place_add: { why: "check", added: true },
  place_edit: { why: "change" },
  place_suggest: { why: "suggestion" },
};

export interface VisibleFrom {
  /** Null while no set was read. */
  readonly published: readonly PlaceRecord[] | null;
  /** Places of sailors show only where the chart covers them. */
  readonly needsChart: boolean;
  readonly isCharted: (place: PlaceRecord) => boolean;
  readonly standing: PlaceStanding;
  readonly writes: readonly WaitingWrite[];
  /** Who is signed in. */
  readonly account: string | null;
}

const TEXTS = ["name", "area", "description", "tip", "clearance"] as const;

/** A copy with the fields laid over. */
export function applyPlaceFields(place: ShownPlace, fields: JsonRecord, own: OwnMark): ShownPlace {
  const { lat, lon, facts } = fields;
  const texts = TEXTS.flatMap((name) => (typeof fields[name] === "string" ? [[name, fields[name]]] : []));
  return {
    ...place,
    ...Object.fromEntries(texts),
    kind: placeKindOf(fields.kind) ?? place.kind,
    ...(isFiniteNumber(lat) && isFiniteNumber(lon) && { lat, lon }),
    ...(isRecord(facts) && { facts }),
    pending: true,
    own,
  };
}

/** Nothing when the item's arguments are no place. */
export function placeOfNew(id: string, args: JsonRecord, account: string | null, own: OwnMark): ShownPlace | null {
  const kind = placeKindOf(args.p_kind);
  const { p_name: name, p_lat: lat, p_lon: lon, p_description: description } = args;
  if (!kind || typeof name !== "string" || !isFiniteNumber(lat) || !isFiniteNumber(lon)) return null;
  return {
    ...{ id, kind, name, lat, lon, source: "sailor", author_id: account },
    ...{ area: null, tip: null, clearance: null, partner: null, attribution: null, facts: {}, sailor_left: false },
    ...{ at: 0, rating_avg: null, review_n: 0, flag_state: null, photos: [], excerpts: [] },
    description: typeof description === "string" && description !== "" ? description : null,
    pending: true,
    own,
  };
}

/** What the user sees now: the published places, with her own and what she wrote laid over them. */
export function visiblePlaces(from: VisibleFrom): readonly ShownPlace[] {
  const { published, needsChart, isCharted, standing, writes, account } = from;
  const reported = new Set(standing.reported);
  const blocked = new Set(standing.blocks);
  const shown = new Map<string, ShownPlace>();
  for (const place of published ?? []) {
    if (reported.has(place.id) || (place.author_id !== null && blocked.has(place.author_id))) continue;
    if (needsChart && place.source === "sailor" && !isCharted(place)) continue;
    shown.set(place.id, withoutBlocked(place, blocked));
  }
  for (const { id, fields } of standing.suggestions) {
    const place = shown.get(id);
    if (place) shown.set(id, applyPlaceFields(place, fields, { why: "suggestion" }));
  }
  for (const place of standing.places) {
    const there = shown.get(place.id);
    if (!there) shown.set(place.id, place);
    else if (place.own) shown.set(place.id, { ...there, own: place.own });
  }
  const removed = new Set<string>();
  for (const write of writes) layOver(shown, removed, write, account);
  for (const id of removed) shown.delete(id);
  return [...shown.values()];
}

/** The published files are the same for everybody, and a card without a network has nothing else. */
function withoutBlocked(place: PlaceRecord, blocked: ReadonlySet<string>): PlaceRecord {
  const isShown = ({ author_id }: { readonly author_id: string | null }) =>
    author_id === null || !blocked.has(author_id);
  if (blocked.size === 0 || (place.excerpts.every(isShown) && place.photos.every(isShown))) return place;
  return { ...place, excerpts: place.excerpts.filter(isShown), photos: place.photos.filter(isShown) };
}

function layOver(
  shown: Map<string, ShownPlace>,
  removed: Set<string>,
  { item, state, isSent = false }: WaitingWrite,
  account: string | null,
): void {
  const why = state?.state === "failed" ? "failed" : "unsent";
  const mark = (isSent && SENT_AS[item.rpc]) || { why, item: item.id, ...(state && { state }) };
  if (item.rpc === "place_add") {
    const place = placeOfNew(item.id, { ...item.args }, account, { ...mark, added: true });
    if (place) shown.set(item.id, place);
  } else if (item.rpc === "place_remove") {
    const place = shown.get(item.args.p_id);
    // What the backend refused to take away is still there, and its card says why.
    if (why !== "failed") removed.add(item.args.p_id);
    else if (place) shown.set(place.id, { ...place, own: { ...place.own, ...mark } });
  } else if (item.rpc === "place_edit" || item.rpc === "place_suggest") {
    const place = shown.get(placeOfChange(item.args));
    if (place && isRecord(item.args.p_fields)) {
      shown.set(place.id, applyPlaceFields(place, item.args.p_fields, { ...place.own, ...mark }));
    }
  }
}

/** Either name is in use. */
const placeOfChange = (args: { readonly p_id?: string; readonly p_place?: string }): string =>
  args.p_id ?? args.p_place ?? "";
