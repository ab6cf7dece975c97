// What the account writes for others to see, and waits on the device until the backend has it.
import type { JsonRecord } from "../json.ts";

/** A new place as its form has it. */
export interface NewPlaceArgs {
  readonly p_kind: string;
  readonly p_name: string;
  readonly p_lon: number;
  readonly p_lat: number;
  readonly p_description: string;
  /** The sailor said that it is another one than the like place close by. */
  readonly p_different: boolean;
}

export interface ReviewArgs {
  /** The review's id: the same for every change of it. */
  readonly p_id: string;
  readonly p_place: string;
  readonly p_rating: number;
  readonly p_body: string;
  readonly p_visited: string | null;
  readonly p_topics: readonly string[];
}

export interface LogEntryArgs {
  readonly p_aboard: string | null;
  readonly p_title: string | null;
  readonly p_body: string | null;
  readonly p_lon: number | null;
  readonly p_lat: number | null;
  readonly p_photos: readonly string[];
}

export interface MapPostArgs {
  readonly p_kind: string;
  readonly p_lon: number;
  readonly p_lat: number;
  readonly p_title: string;
  readonly p_body: string;
  readonly p_event_on: string | null;
  readonly p_photo_id: string | null;
}

/** The backend's procedures that writes wait for, with their arguments. Of `ID_IN_ARGS` the item's id goes with them. */
export interface OutboxArgs {
  readonly place_add: NewPlaceArgs;
  /**
   * `p_rev`: the place's revision when the form opened. 0: whatever stands is changed, or with `seen`, the changed fields
   * as they were shown then, what still stands so.
   */
  readonly place_edit: {
    readonly p_id: string;
    readonly p_rev: number;
    readonly p_fields: JsonRecord;
    readonly seen?: JsonRecord;
  };
  readonly place_suggest: { readonly p_place: string; readonly p_fields: JsonRecord; readonly p_note: string };
  readonly place_remove: { readonly p_id: string };
  readonly list_create: { readonly p_name: string };
  readonly list_item_add: { readonly p_list: string; readonly p_place: string };
  readonly review_put: ReviewArgs;
  readonly review_delete: Pick<ReviewArgs, "p_id" | "p_place">;
  readonly set_contributor_since: Readonly<Record<string, never>>;
  readonly log_entry_add: LogEntryArgs;
  readonly log_entry_edit: LogEntryArgs & { readonly p_id: string };
  readonly map_post_add: MapPostArgs;
  readonly track_link_stop: { readonly p_id: string };
}

export type OutboxKind = keyof OutboxArgs;

/** Of these the item's id is that of the new thing, and is sent as `p_id`. */
export const ID_IN_ARGS: ReadonlySet<OutboxKind> = new Set([
  "place_add",
  "list_create",
  "log_entry_add",
  "map_post_add",
]);

/** They take back what others see, or it would stay open for good: a sign-out keeps them, the account's next one here sends them. */
export const TAKES_BACK: ReadonlySet<OutboxKind> = new Set(["place_remove", "review_delete", "track_link_stop"]);

/** One write that the backend does not have yet. */
export type OutboxItem<Kind extends OutboxKind = OutboxKind> = {
  readonly [K in Kind]: { readonly id: string; readonly rpc: K; readonly args: OutboxArgs[K] };
}[Kind];

export interface OutboxState {
  readonly state: "sending" | "waiting" | "failed";
  /** The backend's own words, or nothing. */
  readonly message: string;
  /** The short word of a refusal; see `Refusal` for the known ones. */
  readonly refusal: string | null;
  /** Of the refusal "may_exist": the place that is there already. */
  readonly match: { readonly id: string; readonly name: string } | null;
}
