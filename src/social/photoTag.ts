// Who and which boats are in a photo.
import { type MessageKey, wordsOf } from "../i18n/index.ts";
import { asText, isRecord } from "../json.ts";

export interface PhotoTag {
  readonly id: string;
  readonly photo: string | null;
  /** The log entry that shows the photo. */
  readonly entry: string | null;
  /** Either a person or a boat, by id. */
  readonly person: string | null;
  readonly boat: string | null;
  readonly name: string;
  readonly by: string;
  readonly byName: string | null;
  readonly state: "asked" | "shown" | "declined";
  /** The user made it. */
  readonly mine: boolean;
  readonly canAnswer: boolean;
  readonly canRemove: boolean;
}

export function parsePhotoTag(row: unknown): PhotoTag | null {
  if (!isRecord(row) || typeof row.id !== "string" || typeof row.by !== "string") return null;
  const { id, by, state } = row;
  return {
    ...{ id, by, byName: asText(row.by_name), photo: asText(row.photo), entry: asText(row.entry) },
    ...{ person: asText(row.person), boat: asText(row.boat) },
    name: asText(row.person_name) ?? asText(row.boat_name) ?? "",
    state: state === "shown" || state === "declined" ? state : "asked",
    ...{ mine: row.mine === true, canAnswer: row.can_answer === true, canRemove: row.can_remove === true },
  };
}

/** A photo on which somebody is tagged, and said yes. */
export interface TaggedPhoto {
  readonly tag: string;
  readonly photo: string;
  readonly entry: string;
  /** The name of the boat aboard which the entry was written. */
  readonly boat: string | null;
}

export function parseTaggedPhoto(row: unknown): TaggedPhoto | null {
  if (!isRecord(row)) return null;
  const { tag, photo, entry } = row;
  if (typeof tag !== "string" || typeof photo !== "string" || typeof entry !== "string") return null;
  return { tag, photo, entry, boat: asText(row.boat) };
}

const REFUSALS: ReadonlyMap<string, MessageKey> = new Map([
  ["not_your_photo", "boatPage.tags.refusedNotYours"],
  ["rate_limited", "boatPage.tags.refusedRate"],
  ["day_limit", "boatPage.tags.refusedDay"],
  ["photo_full", "boatPage.tags.refusedFull"],
  ["not_mates", "boatPage.tags.refusedNotMates"],
  ["tag_refused", "boatPage.tags.refusedAgain"],
  ["boat_untaggable", "boatPage.tags.refusedBoat"],
]);

/** `name`: whom or what the tag was for. Null for any other word. */
export function tagRefusalText(refusal: string, name: string): string | null {
  const key = REFUSALS.get(refusal);
  return key === undefined ? null : wordsOf(key, { name });
}
