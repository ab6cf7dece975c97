// Photos and videos of problem reports: which are taken, how they are sent in parts, and how they are read again.
import { fixed, t } from "../../../src/i18n/index.ts";
import { type JsonRecord, recordsOf } from "../../../src/json.ts";
import type { BackendClient } from "../../backend/backendClient.ts";
import { BackendError } from "../../backend/backendError.ts";
import { nativeFetch } from "../../backend/nativeFetch.ts";
import type { ReportMedia } from "./problemReport.ts";

export const REPORT_BUCKET = "report-media";
const MIB = 1024 * 1024;
const PART_BYTES = MIB;
const FILE_MAX_BYTES = 64 * MIB;
const MEDIA_TYPE = /^(?:image\/(?!svg)|video\/)[\w.+-]+$/;
/** A slow connection is given the time that a part takes. */
const PART_MS = 120_000;
const URL_SECONDS = 3600;
/** An address is not handed out any more when it ends so soon. */
const URL_SPARE_MS = 120_000;

const sizeWords = (bytes: number): string => `${fixed(bytes / MIB, bytes < 10 * MIB ? 1 : 0)} MB`;

/** The words for a file that a report can't take. */
export function fileRefusal({ name, size, type }: Pick<File, "name" | "size" | "type">): string | null {
  if (!MEDIA_TYPE.test(type)) return t("ops.report.notMedia", { name });
  if (size <= FILE_MAX_BYTES) return null;
  return t("ops.report.tooBig", { name, size: sizeWords(size), max: sizeWords(FILE_MAX_BYTES) });
}

export const mediaOf = (id: string, { name, size, type }: File): ReportMedia => ({
  ...{ id, name, size, type },
  parts: Math.max(1, Math.ceil(size / PART_BYTES)),
  partsUp: 0,
  uploaded: false,
});

const partPath = (folder: string, part: number): string => `${folder}/${part}`;

export interface MediaUpload {
  readonly client: Pick<BackendClient, "upload">;
  readonly folder: string;
  /** Keeps how far it came. */
  readonly save: (media: ReportMedia) => Promise<void>;
}

/** Goes on behind the last part that arrived. Fails with a `BackendError`. */
export async function uploadReportMedia(media: ReportMedia, file: Blob, parts: MediaUpload): Promise<void> {
  const { client, folder, save } = parts;
  for (let part = media.partsUp; part < media.parts; part += 1) {
    const bytes = file.slice(part * PART_BYTES, (part + 1) * PART_BYTES, "application/octet-stream");
    const { error, status } = await client.upload(
      REPORT_BUCKET,
      partPath(folder, part),
      bytes,
      AbortSignal.timeout(PART_MS),
    );
    // It arrived before the page was closed.
    if (error && status !== 409) throw error;
    await save({ ...media, partsUp: part + 1, uploaded: part + 1 === media.parts });
  }
}

/** What a message says of its files. */
export interface SentMedia {
  readonly name: string;
  readonly type: string;
  readonly parts: readonly string[];
}

export const sentMedia = ({ name, type, parts }: ReportMedia, folder: string): SentMedia => ({
  ...{ name, type },
  parts: Array.from({ length: parts }, (_, part) => partPath(folder, part)),
});

export const parseSentMedia = (value: unknown): readonly SentMedia[] =>
  recordsOf(value).flatMap(({ name, type, parts }: JsonRecord) =>
    typeof name === "string" && typeof type === "string" && MEDIA_TYPE.test(type) && Array.isArray(parts)
      ? [{ name, type, parts: parts.filter((part) => typeof part === "string") }]
      : [],
  );

const known = new Map<string, { readonly url: string; readonly endsAt: number }>();

/** Signed addresses of files; one that is missing can't be had now. */
export async function reportMediaUrls(
  client: Pick<BackendClient, "signedUrls">,
  paths: readonly string[],
  bucket = REPORT_BUCKET,
): Promise<ReadonlyMap<string, string>> {
  const now = Date.now();
  const keyOf = (path: string) => `${bucket}/${path}`;
  for (const [key, { endsAt }] of known) if (endsAt <= now) known.delete(key);
  const missing = paths.filter((path) => !known.has(keyOf(path)));
  if (missing.length > 0) {
    const { urls } = await client.signedUrls(bucket, missing, URL_SECONDS);
    const endsAt = now + URL_SECONDS * 1000 - URL_SPARE_MS;
    for (const [path, url] of urls) known.set(keyOf(path), { url, endsAt });
  }
  return new Map(
    paths.flatMap((path) => {
      const url = known.get(keyOf(path))?.url;
      return url === undefined ? [] : [[path, url] as const];
    }),
  );
}

/** The whole file, put together from its parts. */
export async function readSentMedia(
  client: Pick<BackendClient, "signedUrls">,
  { parts, type }: SentMedia,
): Promise<Blob> {
  const urls = await reportMediaUrls(client, parts);
  const pieces: Blob[] = [];
  for (const part of parts) {
    const url = urls.get(part);
    if (url === undefined) throw new BackendError("No such file", 404);
    const answer = await nativeFetch(url, { signal: AbortSignal.timeout(PART_MS) }, { binary: true });
    if (!answer.ok) throw new BackendError("The file could not be read", answer.status);
    pieces.push(await answer.blob());
  }
  return new Blob(pieces, { type });
}
