// One notice of the account, such as a friend request or the answer about a place.
import { asText, isRecord, type JsonRecord, recordOf } from "../../../src/json.ts";
import { finiteOrNull } from "../../../src/numbers.ts";

/**
 * The list is both the run-time check and the source of the NoticeKind type. readNotice drops a
 * row whose kind is not in it, so a new kind has to be added here before its rows get through.
 */
export const NOTICE_KINDS = [
  "friend_request",
  "friend_accepted",
  "photo_tag",
  "place_suggestion",
  "place_approved",
  "place_declined",
  "place_merged",
  "change_approved",
  "change_declined",
  "suggestion_accepted",
  "suggestion_declined",
  "place_flagged",
  "place_review",
  "claim_granted",
  "claim_declined",
  "boat_transferred",
] as const;

/**
 * Derived from the array, so the type and the run-time check cannot drift apart.
 */
export type NoticeKind = (typeof NOTICE_KINDS)[number];

export interface PlaceRef {
  readonly id: string;
  readonly name: string | null;
  readonly kind: string | null;
  /**
   * Each coordinate is read by itself, so one can be null while the other is a number; check both
   * before placing it on a map.
   */
  readonly lat: number | null;
  readonly lon: number | null;
}

export interface NoticeItem {
  readonly id: string;
  readonly kind: NoticeKind;
  /** What an answer is sent for. */
  readonly ref: string | null;
  readonly why: string | null;
  /** Wall-clock milliseconds; 0 when unknown. */
  readonly at: number;
  readonly read: boolean;
  readonly actor: { readonly id: string; readonly name: string | null; readonly photo: string | null } | null;
  /** "waiting" while an answer is due, else what was answered. */
  readonly state: string | null;
  /** How a friendship came about. */
  readonly via: "link" | "request" | null;
  readonly photo: string | null;
  readonly entry: string | null;
  readonly boat: { readonly id: string; readonly name: string | null } | null;
  readonly place: PlaceRef | null;
  /** The place that a doubled one was merged into. */
  readonly other: PlaceRef | null;
  readonly suggestion: {
    readonly fields: JsonRecord;
    readonly note: string | null;
    readonly status: string | null;
  } | null;
  readonly rating: number | null;
  readonly reason: string | null;
}

/** Nothing for a row that this build does not know. */
export function readNotice(row: unknown): NoticeItem | null {
  // Without a string id a notice could be neither marked as seen nor answered, so the whole row is
  // dropped.
  if (!isRecord(row) || typeof row.id !== "string") return null;
  // Returning the matching constant instead of row.kind gives the value its NoticeKind type
  // without a cast; a kind that is missing or no string matches nothing.
  const kind = NOTICE_KINDS.find((known) => known === row.kind);
  if (!kind) return null;
  // The envelope (id, kind, ref, why, at, read, actor, state) lies on the row itself; what the
  // notice is about lies in its subject.
  const subject = recordOf(row.subject);
  const { via } = subject;
  // From here on a malformed part costs just that part: a boat without a string id makes boat
  // null, and the notice stays.
  return {
    id: row.id,
    kind,
    ref: asText(row.ref),
    why: asText(row.why),
    at: finiteOrNull(row.at) ?? 0,
    read: row.read === true,
    actor: withId(row.actor, (actor, id) => ({ id, name: asText(actor.name), photo: asText(actor.photo) })),
    state: asText(row.state),
    via: via === "link" || via === "request" ? via : null,
    photo: asText(subject.photo),
    entry: asText(subject.entry),
    boat: withId(subject.boat, (boat, id) => ({ id, name: asText(boat.name) })),
    place: withId(subject.place, placeOf),
    other: withId(subject.other, placeOf),
    suggestion: suggestionOf(subject.suggestion),
    rating: finiteOrNull(subject.rating),
    reason: asText(subject.reason),
  };
}

/**
 * Runs the callback just for a record with a string id, and hands over that id already narrowed. {
 * name: "Pier" } gives null; { id: "p1", name: "Pier" } calls read with "p1".
 */
function withId<Thing>(value: unknown, read: (record: JsonRecord, id: string) => Thing): Thing | null {
  return isRecord(value) && typeof value.id === "string" ? read(value, value.id) : null;
}

/**
 * Takes its parameters in the order in which withId passes them, so it can be handed over as it is
 * for both place and other.
 */
const placeOf = ({ name, kind, lat, lon }: JsonRecord, id: string): PlaceRef => ({
  id,
  name: asText(name),
  kind: asText(kind),
  lat: finiteOrNull(lat),
  lon: finiteOrNull(lon),
});

function suggestionOf(value: unknown): NoticeItem["suggestion"] {
  // A suggestion needs no id: an empty record still gives an object, and anything that is no
  // record gives null.
  if (!isRecord(value)) return null;
  const { fields, note, status } = value;
  return { fields: recordOf(fields), note: asText(note), status: asText(status) };
}
