// An entry of a sailor's log: as the backend tells of it, and as it is written.
import type { LogEntryArgs } from "../account/outboxItem.ts";
import type { LatLon } from "../geo.ts";
import { t } from "../i18n/index.ts";
import { asText, isRecord, listOf } from "../json.ts";
import { finiteOrNull, isFiniteNumber } from "../numbers.ts";

export interface LogEntry {
  readonly id: string;
  readonly author: { readonly id: string; readonly name: string | null };
  /** The boat aboard which it was written; null: none. */
  readonly vessel: string | null;
  readonly boat: string | null;
  readonly title: string | null;
  readonly body: string | null;
  readonly photos: readonly string[];
  /** Wall ms. */
  readonly postedAt: number;
  readonly editedAt: number | null;
  /** Where it was written; null: nobody is told, or nobody but the author yet. */
  readonly at: LatLon | null;
  /** From when others see the spot, wall ms. */
  readonly spotFrom: number | null;
  /** Taken down after reports. */
  readonly hidden: boolean;
  readonly mine: boolean;
  readonly deletable: boolean;
  readonly likes: number;
  readonly liked: boolean;
  readonly comments: number;
}

/** As the form has it. */
export interface WrittenEntry {
  /** The boat; null ties the entry to none. */
  readonly aboard: string | null;
  readonly title: string;
  readonly body: string;
  readonly at: LatLon | null;
}

/** What is sent of an entry beside its photos. */
export type LogEntryWords = Omit<LogEntryArgs, "p_photos">;

/** Written on this device, and not yet with the backend: a new entry, or another version of one. */
export interface UnsentLogEntry {
  readonly id: string;
  readonly isChange: boolean;
  readonly args: LogEntryWords;
  readonly photoIds: readonly string[];
  readonly state: "sending" | "waiting" | "failed";
  /** Why it was refused, in words. */
  readonly message: string;
}

const countOf = (value: unknown): number => (isFiniteNumber(value) && value > 0 ? Math.floor(value) : 0);

export function parseLogEntry(row: unknown): LogEntry | null {
  if (!isRecord(row)) return null;
  const { id, author, posted_at: postedAt, lon, lat } = row;
  if (typeof id !== "string" || typeof author !== "string" || !isFiniteNumber(postedAt)) return null;
  return {
    ...{ id, postedAt },
    author: { id: author, name: asText(row.author_name) },
    vessel: asText(row.vessel),
    boat: asText(row.boat),
    title: asText(row.title),
    body: asText(row.body),
    photos: listOf(row.photos).filter((photo) => typeof photo === "string"),
    editedAt: finiteOrNull(row.edited_at),
    at: isFiniteNumber(lon) && isFiniteNumber(lat) ? { lon, lat } : null,
    spotFrom: finiteOrNull(row.spot_from),
    hidden: row.hidden === true,
    mine: row.mine === true,
    deletable: row.deletable === true,
    likes: countOf(row.likes),
    liked: row.liked === true,
    comments: countOf(row.comments),
  };
}

export const logEntryArgs = ({ aboard, title, body, at }: WrittenEntry): LogEntryWords => ({
  p_aboard: aboard,
  p_title: title.trim() || null,
  p_body: body.trim() || null,
  p_lon: at?.lon ?? null,
  p_lat: at?.lat ?? null,
});

/** Its title, else its words, else what it is. */
export const logEntryTitle = ({ title, body }: Pick<LogEntry, "title" | "body">): string =>
  title?.trim() || body?.trim() || t("boatPage.log.entry");
