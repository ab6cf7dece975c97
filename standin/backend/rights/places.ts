// Who may do what with places, reviews, lists and photos.
import type { Asked } from "../asked.ts";
import { BOATS_SEEN, mayEditBoat } from "./boats.ts";
import { isAboard, wasOfCrew } from "./crews.ts";
import { notBlocked, notHidden, notUnwanted } from "./people.ts";
import { ENTRIES_SEEN, POSTS_SEEN, seesEntry, seesPost } from "./posts.ts";

/** True, or why not. `p_id`: the place. */
export function mayEditPlace({ p_id }: { readonly p_id: string }, { db, me }: Asked): boolean | string {
  const place = db.get<{ own: number | null }>(
    `SELECT :me IN (author, keeper) AS own FROM places WHERE id = :p_id AND ${PLACES_SEEN}`,
    { p_id, me },
  );
  if (!place) return "gone";
  return place.own === 1 || "not_yours";
}

export const seesPlace = (id: string, { db, me }: Asked): boolean =>
  db.get(`SELECT 1 FROM places WHERE id = :id AND ${PLACES_SEEN}`, { id, me }) !== undefined;

/** `p_place`: one that somebody else added. */
export function isOthersPlace({ p_place }: { readonly p_place: string }, asked: Asked): boolean | string {
  const may = mayEditPlace({ p_id: p_place }, asked);
  return may === true ? "yours" : may === "not_yours" || may;
}

export function mayReview(args: { readonly p_place: string }, asked: Asked): boolean | string {
  const may = isOthersPlace(args, asked);
  return may === "yours" ? "own_place" : may;
}

/** Only the place's own sailor answers what others suggest. */
export const mayAnswerSuggestion = ({ p_id }: { readonly p_id: string }, { db, me }: Asked): boolean =>
  db.get(
    `SELECT 1 FROM place_suggestions JOIN places ON places.id = place
    WHERE place_suggestions.id = :p_id AND :me IN (places.author, keeper)`,
    { p_id, me },
  ) !== undefined;

export type StoredRole = "owner" | "edit" | "view";

export function roleInList(list: string, { db, me }: Asked): StoredRole | null {
  const row = db.get<{ role: StoredRole }>(
    `SELECT 'owner' AS role FROM lists WHERE id = :list AND owner = :me
    UNION ALL SELECT role FROM list_members WHERE list = :list AND account = :me`,
    { list, me },
  );
  return row?.role ?? null;
}

export const mayChangeList = (list: string, asked: Asked): boolean | string => {
  const role = roleInList(list, asked);
  return role === null ? "gone" : role !== "view" || "not_yours";
};

// Photos

export const isOwnPhoto = (photo: string, { db, me }: Asked): boolean =>
  db.get("SELECT 1 FROM photos WHERE id = :photo AND author = :me", { photo, me }) !== undefined;

export const seesPhoto = (photo: string, { db, me }: Asked): boolean =>
  db.get(`SELECT 1 FROM photos WHERE id = :photo AND ${PHOTOS_SEEN}`, { photo, me }) !== undefined;

interface PhotoOf extends Readonly<Record<"p_vessel" | "p_place" | "p_review", string | null>> {
  readonly p_kind: string;
  readonly p_mmsi: number | null;
}

/** By a photo's kind, what names the one thing that it belongs to. Who gets a boat with her photos gets no part of a place. */
const NAMES_OF: Readonly<Record<string, readonly (keyof PhotoOf)[]>> = {
  boat: ["p_vessel"],
  ais: ["p_mmsi"],
  place: ["p_place", "p_review"],
};

/** Of oneself, of the own boat, of any ship and any place. */
export function mayAddPhoto(photo: PhotoOf, asked: Asked): boolean | string {
  const { p_kind, p_vessel, p_mmsi, p_place } = photo;
  const names = NAMES_OF[p_kind] ?? [];
  const isOfMore = (["p_vessel", "p_mmsi", "p_place", "p_review"] as const).some(
    (name) => photo[name] !== null && !names.includes(name),
  );
  if (isOfMore) return "fields";
  if (p_kind === "boat") return p_vessel !== null && isAboard(p_vessel, asked) && mayEditBoat(p_vessel, asked);
  if (p_kind === "ais") return p_mmsi !== null || "fields";
  return p_kind !== "place" || (p_place !== null && seesPlace(p_place, asked)) || "gone";
}

/** Something that people like. */
export const seesThing = (
  { p_kind, p_id }: { readonly p_kind: string; readonly p_id: string },
  asked: Asked,
): boolean => SEES[p_kind]?.(p_id, asked) ?? false;

const seesReview = (review: string, { db, me }: Asked): boolean =>
  db.get(`SELECT 1 FROM place_reviews WHERE id = :review AND ${REVIEWS_SEEN}`, { review, me }) !== undefined;

const SEES: Readonly<Record<string, (id: string, asked: Asked) => boolean>> = {
  photo: seesPhoto,
  review: seesReview,
  post: seesPost,
  log: seesEntry,
};

// Rows of tables: conditions in which `:me` is the caller

/**
 * Everybody's once the desk approved them, also of those whom their author blocked: the chart shows them to all. Until then
 * their author's alone.
 */
export const PLACES_PUBLIC = `places.status = 'live' AND ${notHidden("place", "places.id")}`;
export const PLACES_SEEN = `((${PLACES_PUBLIC} AND ${notUnwanted("places.author")})
  OR (places.status IN ('live', 'pending') AND :me IN (places.author, places.keeper)))`;
export const REVIEWS_PUBLIC = notHidden("review", "place_reviews.id");
export const REVIEWS_SEEN = `(place_reviews.author = :me OR (${REVIEWS_PUBLIC} AND ${notBlocked("place_reviews.author")}))`;
export const PHOTOS_PUBLIC = `photos.is_done AND ${notHidden("photo", "photos.id")}`;
export const PHOTOS_OF_CREWS = wasOfCrew("photos.vessel", "photos.author");
export const PHOTOS_SEEN = `(photos.author = :me OR (${PHOTOS_PUBLIC} AND ${notBlocked("photos.author")} AND (
  photos.kind IN ('person', 'ais')
  OR (${PHOTOS_OF_CREWS} AND photos.vessel IN (SELECT vessel FROM boats WHERE ${BOATS_SEEN}))
  OR photos.place IN (SELECT id FROM places WHERE ${PLACES_SEEN})
  OR (photos.kind = 'map_post' AND photos.id IN (SELECT photo FROM map_posts WHERE ${POSTS_SEEN}))
  OR (photos.kind = 'log' AND EXISTS (SELECT 1 FROM log_entries, json_each(log_entries.photos)
    WHERE log_entries.author = photos.author AND json_each.value = photos.id AND ${ENTRIES_SEEN})))))`;
