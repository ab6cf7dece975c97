// What a notice says, what picture stands beside it, and what it opens.
import { distanceM, type LatLon } from "../../src/geo.ts";
import { t } from "../../src/i18n/index.ts";
import { clamp, isFiniteNumber } from "../../src/numbers.ts";
import { fmtRange } from "../../src/units.ts";
import type { NoticeItem, PlaceRef } from "../model/notices/notice.ts";

/**
 * An empty `sub` or `note` draws no line of its own.
 */
export interface NewsRow {
  readonly text: string;
  /** The second line: what a suggestion changes, or why something was decided. */
  readonly sub: string;
  /** The other person's own words. */
  readonly note: string;
  readonly picture: NewsPicture;
}

/**
 * Told apart by `is`. A person's photo may be null, so the name goes along for face.
 */
export type NewsPicture =
  | { readonly is: "photo"; readonly photo: string }
  | { readonly is: "person"; readonly photo: string | null; readonly name: string }
  | { readonly is: "place"; readonly kind: string };

/** The screens that news lead to. One that is not there leaves its rows without a way. */
export interface NewsTargets {
  readonly person?: (id: string) => void;
  readonly photo?: (tag: { ref: string; photo: string; entry: string | null; boat: string | null }) => void;
  readonly yourPlaces?: () => void;
  /** `at`: where it is, for one that this device has not read yet. */
  readonly place?: (id: string, part: "reviews" | null, at: LatLon | null) => void;
  readonly vessels?: () => void;
  /** Takes one of the account's boats into use; null: she is, or is not the account's any more. */
  readonly useBoat?: (id: string) => (() => void) | null;
}

/**
 * Reasons that have words of their own. Any other gets the general words, so a new reason needs an
 * entry here to be named.
 */
const FLAGS = {
  closed: "social.news.flag.closed",
  not_here: "social.news.flag.moved",
  duplicate: "social.news.flag.duplicate",
  details_wrong: "social.news.flag.details",
  gone: "social.news.flag.gone",
} as const;

/**
 * hasOwn and not a plain lookup, because a reason such as "toString" would find an inherited
 * property of the object.
 */
const flagWords = (reason: string | null): string =>
  t(reason !== null && Object.hasOwn(FLAGS, reason) ? FLAGS[reason as keyof typeof FLAGS] : "social.news.flag.other");

/**
 * Starts from a row without second line or note and adds what the kind calls for. A suggestion
 * lists its changes with its sender's note; a declined place, change or claim gives the reason in
 * `sub`, under the team's name.
 */
export function newsRow(item: NoticeItem): NewsRow {
  const { why, suggestion } = item;
  const row = { text: newsText(item), sub: "", note: "", picture: pictureOf(item) };
  switch (item.kind) {
    case "place_suggestion":
      return { ...row, sub: suggestedChanges(item), note: suggestion?.note ?? "" };
    case "place_declined":
    case "change_declined":
    case "claim_declined":
      return { ...row, sub: why ? t("social.news.team", { reason: why }) : "" };
    case "suggestion_accepted":
    case "suggestion_declined":
      // A person decided this and not the team, so the reason is shown as that person's own words.
      return { ...row, note: why ?? "" };
    default:
      return row;
  }
}

/**
 * With || an empty name falls back to the general words, just as a missing boat does.
 */
export const boatName = ({ boat }: NoticeItem): string => boat?.name || t("social.news.aBoat");

const SUGGESTION_STATES = {
  accepted: "placeEdits.state.accepted",
  declined: "placeEdits.state.declined",
  withdrawn: "placeEdits.state.withdrawn",
  stale: "placeEdits.state.stale",
} as const;

/** How it was answered. Null while it waits, and for kinds that are never answered. */
export function answeredWords(item: NoticeItem): string | null {
  // The kind decides which states have words. The same "accepted" reads as accepted for a friend
  // request and as shown for a photo tag, and gives null for a review.
  const { kind, state, boat } = item;
  if (!state || state === "waiting") return null;
  // A suggestion has more ends than yes and no: it can also be withdrawn or stale. A state without
  // an entry gives null rather than a wrong word.
  if (kind === "place_suggestion") {
    return Object.hasOwn(SUGGESTION_STATES, state)
      ? t(SUGGESTION_STATES[state as keyof typeof SUGGESTION_STATES])
      : null;
  }
  // Any other state that no longer waits counts as a no, so a friend request then reads as
  // declined and a photo tag as not shown.
  const isYes = state === "accepted" || state === "shown";
  if (kind === "friend_request") return t(isYes ? "social.news.accepted" : "social.news.declined");
  if (kind !== "photo_tag") return null;
  if (!isYes) return t("social.news.notShown");
  return boat ? t("social.news.shownBoat", { boat: boatName(item) }) : t("social.news.shownProfile");
}

/**
 * Each kind needs its case: there is no default, so the type check fails for a kind without words.
 */
function newsText({ kind, actor, place: at, other, boat, via, rating, reason }: NoticeItem): string {
  // Missing and empty names both get general words, so no sentence is left with a gap.
  const name = actor?.name || t("social.news.aSailor");
  const place = at?.name || t("social.news.aPlace");
  switch (kind) {
    case "friend_request":
      return t("social.news.friendRequest", { name });
    case "friend_accepted":
      return t(via === "link" ? "social.news.friendLinkAccepted" : "social.news.friendAccepted", { name });
    case "photo_tag":
      if (!boat) return t("social.news.photoTag", { name });
      return t("social.news.photoTagBoat", { name, boat: boat.name || t("social.news.aBoat") });
    case "boat_transferred":
      return t("social.news.boatTransferred", { name, boat: boat?.name || t("social.news.aBoat") });
    case "place_suggestion":
      return t("social.news.placeSuggestion", { name, place });
    case "place_approved":
      return t("social.news.placeApproved", { place });
    case "place_declined":
      return t("social.news.placeDeclined", { place });
    case "place_merged":
      return t("social.news.placeMerged", { place, other: other?.name || t("social.news.aPlace") });
    case "change_approved":
      return t("social.news.changeApproved", { place });
    case "change_declined":
      return t("social.news.changeDeclined", { place });
    case "suggestion_accepted":
      return t("social.news.suggestionAccepted", { name, place });
    case "suggestion_declined":
      return t("social.news.suggestionDeclined", { name, place });
    case "place_flagged":
      return t("social.news.placeFlagged", { name, place, reason: flagWords(reason) });
    case "place_review":
      // A missing rating counts as 0 and is lifted to one star; 4.5 rounds to five, and 9 is held
      // to five. The lower bound also matters to repeat, which throws on a negative count.
      return t("social.news.placeReview", { name, place, stars: "★".repeat(clamp(Math.round(rating ?? 0), 1, 5)) });
    case "claim_granted":
      return t("social.news.claimGranted", { place });
    case "claim_declined":
      return t("social.news.claimDeclined", { place });
  }
}

/**
 * Fields that suggestedChanges deals with one by one; whatever is not listed here is summed up as
 * details.
 */
const NAMED = new Set(["name", "lat", "lon", "description"]);

/**
 * The order is fixed, whatever order the fields came in: name, position, words, details. A
 * suggestion with a phone, an empty description, a position and the name " Bay " becomes "Name:
 * Bay · Moved 0.6 NM · New words · Details".
 */
function suggestedChanges({ suggestion, place }: NoticeItem): string {
  const fields = suggestion?.fields ?? {};
  const { name, lat, lon } = fields;
  const parts: string[] = [];
  if (typeof name === "string" && name.trim() !== "") parts.push(t("social.news.change.name", { name: name.trim() }));
  // Both or nothing: a latitude alone is no position, and being in NAMED it does not count as
  // details either.
  if (isFiniteNumber(lat) && isFiniteNumber(lon)) parts.push(movedWords(place, lat, lon));
  // Presence counts and not content, because emptying the description is a change too.
  if ("description" in fields) parts.push(t("social.news.change.words"));
  // One entry, however many such fields there are.
  if (Object.keys(fields).some((field) => !NAMED.has(field))) parts.push(t("social.news.change.details"));
  return parts.join(" · ");
}

function movedWords(place: PlaceRef | null, lat: number, lon: number): string {
  // Without an old position there is nothing to measure from, so the row says that there is a new
  // one.
  if (!place || place.lat === null || place.lon === null) return t("social.news.change.position");
  const distance = fmtRange(distanceM({ lat: place.lat, lon: place.lon }, { lat, lon }));
  return t("social.news.change.moved", { distance });
}

/**
 * Kinds that show who acted. A review belongs here although it has a place, so its row shows the
 * reviewer.
 */
const OF_PEOPLE = new Set(["friend_request", "friend_accepted", "photo_tag", "place_review", "boat_transferred"]);

/**
 * The tagged photo comes first, then the person, then the place. A notice whose place is missing
 * or has no kind falls back to the person, and without an actor to the general name.
 */
function pictureOf({ kind, photo, actor, place }: NoticeItem): NewsPicture {
  if (kind === "photo_tag" && photo !== null) return { is: "photo", photo };
  if (OF_PEOPLE.has(kind) || !place?.kind) {
    return { is: "person", photo: actor?.photo ?? null, name: actor?.name || t("social.news.aSailor") };
  }
  return { is: "place", kind: place.kind };
}

/**
 * Compared with null and not by truth, since 0 is a valid latitude and longitude.
 */
const spotOf = ({ lat, lon }: PlaceRef): LatLon | null => (lat === null || lon === null ? null : { lat, lon });

/** What opens the row; nothing when there is nothing to open. */
export function openNews(item: NoticeItem, to: NewsTargets): (() => void) | null {
  const { kind, actor, photo, ref, entry, boat, place, other } = item;
  // Held in a constant, so that the check for a missing screen still counts for TypeScript inside
  // the functions returned below.
  const open = to.place;
  switch (kind) {
    case "friend_request":
    case "friend_accepted":
      return actor && to.person ? () => to.person?.(actor.id) : null;
    case "photo_tag":
      // The photo screen needs the tag's ref as well as the photo; if either is missing the row
      // does not open.
      if (photo === null || ref === null || !to.photo) return null;
      return () => to.photo?.({ ref, photo, entry, boat: boat?.id ?? null });
    case "boat_transferred":
      // This screen needs nothing from the notice, so the target itself is the way.
      return to.vessels ?? null;
    case "place_declined":
      return to.yourPlaces ?? null;
    case "place_merged":
      // Leads to the place that this one was merged with, since that is where its entry is now
      // found.
      return other && open ? () => open(other.id, null, spotOf(other)) : null;
    case "place_review":
      return place && open ? () => open(place.id, "reviews", spotOf(place)) : null;
    // The kinds left open their place. One without a place opens nothing, and neither does any of
    // them where there is no place screen.
    default:
      return place && open ? () => open(place.id, null, spotOf(place)) : null;
  }
}
