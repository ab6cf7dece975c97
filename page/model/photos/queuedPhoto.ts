// Photos that wait on the device until the backend has them, and the lists that show them.
import type { LogEntryArgs, MapPostArgs } from "../../../src/account/outboxItem.ts";
import { asText, isRecord, isTextList } from "../../../src/json.ts";
import type { EncodedPhoto } from "./photoEncoder.ts";
import type { QueuedUpload } from "./uploadQueue.ts";

export interface LogEntryPhotos {
  readonly id: string;
  readonly args: Omit<LogEntryArgs, "p_photos">;
  /** All photos of the entry in their order; this one's id stands at `at`. */
  readonly photos: readonly string[];
  readonly at: number;
  /** The id of the write that changes the entry; absent for a new one. */
  readonly edit?: string;
}

export interface MapPostPhoto {
  readonly id: string;
  readonly args: Omit<MapPostArgs, "p_photo_id">;
}

/** What a photo belongs to. */
export type PhotoTarget =
  | { readonly kind: "person" }
  | { readonly kind: "boat"; readonly vessel: string }
  | { readonly kind: "ais"; readonly mmsi: number }
  | { readonly kind: "place"; readonly place: string; readonly review?: string }
  | { readonly kind: "log"; readonly entry: LogEntryPhotos }
  | { readonly kind: "map_post"; readonly post: MapPostPhoto };

export interface QueueOptions {
  /** The photo that it takes the place of. */
  readonly replaces?: string;
  /** A write of the outbox: the photo goes once the backend has that, and is dropped with it. */
  readonly after?: string;
  /** The target's other photos in their order: the new one comes last. */
  readonly order?: readonly string[];
  /** Under this id; a new one unless it is given. */
  readonly id?: string;
}

/** The whole picture, or its thumbnail. */
export type PhotoSize = "f" | "t";

export interface QueuedPhoto extends QueuedUpload, Pick<EncodedPhoto, "f" | "t"> {
  readonly target: PhotoTarget;
  /** How far the sending came. */
  readonly begun: boolean;
  readonly sent: readonly PhotoSize[];
  readonly replaced: boolean;
  readonly replaces: string | null;
  readonly after: string | null;
  readonly order: readonly string[] | null;
}

export function newQueuedPhoto(
  photo: Pick<QueuedPhoto, "id" | "account" | "target">,
  { f, t, fits }: EncodedPhoto,
  options: QueueOptions = {},
): QueuedPhoto {
  const { id, target } = photo;
  const { replaces = null, after = null, order = null } = options;
  return {
    ...{ ...photo, replaces, after, f, t },
    ...{ state: fits ? "queued" : "failed", message: "", begun: false, sent: [], replaced: false },
    waiting: false,
    // Nobody orders the photos of a ship that is not one's own.
    order: order && target.kind !== "ais" ? [...order.filter((one) => one !== replaces), id] : null,
  };
}

/** How a photo that is not sent yet stands; `message` holds the words of a refusal. */
export interface PhotoState {
  readonly state: "sending" | "waiting" | "failed";
  readonly message: string;
}

/** A log entry, or a change of one, whose photos have not all gone: it waits for them. */
export interface WaitingLogEntry extends Omit<LogEntryPhotos, "at"> {
  /** As the worst of its photos. */
  readonly state: PhotoState;
}

const WORST_FIRST = ["failed", "waiting", "sending"] as const;

/** In the order in which they were written. */
export function waitingLogEntries(
  queued: Iterable<Pick<QueuedPhoto, "id" | "target">>,
  stateOf: (id: string) => PhotoState | null,
): readonly WaitingLogEntry[] {
  const entries = new Map<string, WaitingLogEntry>();
  for (const { id, target } of queued) {
    const state = stateOf(id);
    if (target.kind !== "log" || !state) continue;
    const { at: _, ...entry } = target.entry;
    const key = entry.edit ?? entry.id;
    const known = entries.get(key);
    const isWorse = !known || WORST_FIRST.indexOf(state.state) < WORST_FIRST.indexOf(known.state.state);
    if (isWorse) entries.set(key, { ...entry, state });
  }
  return [...entries.values()];
}

/** Nothing for what this build can't send. */
export function parseQueuedPhoto(value: unknown): QueuedPhoto | null {
  if (!isRecord(value) || typeof value.id !== "string" || typeof value.account !== "string") return null;
  const { id, account, target, f, t, state, sent, order } = value;
  if (!(f instanceof Blob && t instanceof Blob) || !isRecord(target) || typeof target.kind !== "string") return null;
  return {
    ...{ id, account, f, t },
    // As this page wrote it.
    target: target as unknown as PhotoTarget,
    state: state === "failed" ? "failed" : "queued",
    message: asText(value.message) ?? "",
    begun: value.begun === true,
    sent: isTextList(sent) ? sent.filter((size) => size === "f" || size === "t") : [],
    replaced: value.replaced === true,
    waiting: value.waiting === true,
    replaces: asText(value.replaces),
    after: asText(value.after),
    order: isTextList(order) ? order : null,
  };
}

/** What the lists of a target's photos need to know of one. */
export type ListedPhoto = Pick<QueuedPhoto, "id" | "target" | "replaces" | "order">;

/** The target's photos with those put in that its list does not know yet. */
export function mergeQueuedPhotos(
  queued: readonly ListedPhoto[],
  target: PhotoTarget,
  ids: readonly string[],
): readonly string[] {
  const merged = [...ids];
  for (const { id, target: own, replaces, order } of queued) {
    if (!isSameTarget(own, target) || merged.includes(id)) continue;
    const at = replaces === null ? -1 : merged.indexOf(replaces);
    if (at >= 0) merged[at] = id;
    else if (order) merged.splice(Math.min(order.length - 1, merged.length), 0, id);
    else merged.push(id);
  }
  return merged;
}

function isSameTarget(a: PhotoTarget, b: PhotoTarget): boolean {
  if (a.kind === "boat") return b.kind === "boat" && a.vessel === b.vessel;
  if (a.kind === "ais") return b.kind === "ais" && a.mmsi === b.mmsi;
  if (a.kind === "place") return b.kind === "place" && a.place === b.place && a.review === b.review;
  return a.kind === "person" && b.kind === "person";
}
