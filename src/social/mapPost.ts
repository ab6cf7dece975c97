// Posts on the chart: those that the backend has, and those that wait on this device.
import type { MapPostArgs } from "../account/outboxItem.ts";
import type { LatLon } from "../geo.ts";
import { type MessageKey, t } from "../i18n/index.ts";
import { asText, isRecord, recordOf } from "../json.ts";
import { finiteOrNull, isFiniteNumber } from "../numbers.ts";
import type { PostKind } from "./sharingRules.ts";

/** In the order in which they are offered. */
export const POST_KIND_WORDS = {
  question: "socialCore.kind.question",
  warning: "socialCore.kind.warning",
  event: "socialCore.kind.event",
  crew_wanted: "socialCore.kind.crewWanted",
  crew_available: "socialCore.kind.crewAvailable",
} as const satisfies Readonly<Record<PostKind, MessageKey>>;

/** How a post that the backend does not have stands; `message` holds the words of a refusal. */
export interface PostSending {
  readonly state: "sending" | "waiting" | "failed";
  readonly message: string;
}

export interface MapPost extends LatLon {
  readonly id: string;
  readonly kind: PostKind;
  readonly title: string;
  readonly body: string | null;
  /** Noon of the event's day, wall ms. */
  readonly eventAt: number | null;
  readonly createdAt: number;
  /** 0: not known. */
  readonly expiresAt: number;
  /** On the chart for everybody. */
  readonly live: boolean;
  /** Its author took it away. */
  readonly closed: boolean;
  /** The photo's id. */
  readonly photo: string | null;
  readonly author: { readonly id: string; readonly name: string; readonly photo: string | null } | null;
  readonly mine: boolean;
  readonly seen: boolean;
  readonly likes: number;
  readonly liked: boolean;
  readonly comments: number;
  /** Null: the backend has it. */
  readonly pending: PostSending | null;
}

/** When it ends is known to the minute at best: an answer without that is believed. */
export const isUp = ({ live, closed, expiresAt }: MapPost, nowMs: number): boolean =>
  live && !closed && (expiresAt === 0 || expiresAt > nowMs);

/** Noon, so that it is the same day wherever the clock stands a few hours apart. */
export function eventTime(day: unknown): number | null {
  const isDay = typeof day === "string" && /^\d{4}-\d\d-\d\d$/.test(day);
  return isDay ? finiteOrNull(Date.parse(`${day}T12:00:00`)) : null;
}

/** The day of a moment, as date fields and the backend have it. */
export function dayText(timeMs: number): string {
  const at = new Date(timeMs);
  const two = (value: number) => String(value).padStart(2, "0");
  return `${at.getFullYear()}-${two(at.getMonth() + 1)}-${two(at.getDate())}`;
}

const isPostKind = (value: unknown): value is PostKind =>
  typeof value === "string" && Object.hasOwn(POST_KIND_WORDS, value);

const wordsOrNull = (value: unknown): string | null => asText(value)?.trim() || null;
const countOf = (value: unknown): number => (isFiniteNumber(value) && value > 0 ? Math.floor(value) : 0);

/** Nothing for a row that is no post. `opened`: those that this device has shown. */
export function postFromRow(row: unknown, opened: ReadonlySet<string> = new Set()): MapPost | null {
  const { id, kind, lon, lat, ...rest } = recordOf(row);
  const title = wordsOrNull(rest.title);
  if (typeof id !== "string" || id === "" || title === null || !isPostKind(kind)) return null;
  if (!isFiniteNumber(lon) || !isFiniteNumber(lat)) return null;
  const mine = rest.mine === true;
  return {
    ...{ id, kind, title, lon, lat, mine },
    body: wordsOrNull(rest.body),
    eventAt: eventTime(rest.event_on),
    createdAt: finiteOrNull(rest.created_at) ?? 0,
    expiresAt: finiteOrNull(rest.expires_at) ?? 0,
    live: rest.live === true,
    closed: rest.closed === true,
    photo: wordsOrNull(rest.photo),
    author: authorOf(rest.author),
    seen: mine || rest.seen === true || opened.has(id),
    likes: countOf(rest.likes),
    liked: rest.liked === true,
    comments: countOf(rest.comments),
    pending: null,
  };
}

function authorOf(value: unknown): MapPost["author"] {
  if (!isRecord(value) || typeof value.id !== "string") return null;
  return { id: value.id, name: wordsOrNull(value.name) ?? t("social.news.aSailor"), photo: wordsOrNull(value.photo) };
}

/** Nothing where an older build wrote what this one can't read. */
export function postFromOutbox(
  id: string,
  args: Omit<MapPostArgs, "p_photo_id">,
  pending: PostSending,
  photo: string | null = null,
): MapPost | null {
  const { p_kind: kind, p_lon: lon, p_lat: lat, p_title, p_body, p_event_on } = args;
  if (!isPostKind(kind) || !isFiniteNumber(lon) || !isFiniteNumber(lat)) return null;
  return {
    ...{ id, kind, lon, lat, photo, pending },
    title: asText(p_title) ?? "",
    body: wordsOrNull(p_body),
    eventAt: eventTime(p_event_on),
    createdAt: Date.now(),
    expiresAt: Number.POSITIVE_INFINITY,
    ...{ live: true, closed: false, author: null, mine: true, seen: true, likes: 0, liked: false, comments: 0 },
  };
}
