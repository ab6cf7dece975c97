// The photos and videos of messages: sent in parts, fetched when they are looked at, and kept beside the account's photos.
import { type ChatFile, chatFileType } from "../../../../src/watch/chat/chatBody.ts";
import { Listeners, type Release } from "../../../../storage/listeners.ts";
import { labelledCall } from "../../../backend/backendCall.ts";
import { type BackendClient, backendClient } from "../../../backend/backendClient.ts";
import type { BackendError } from "../../../backend/backendError.ts";
import { nativeFetch } from "../../../backend/nativeFetch.ts";
import { pageRequestLimits } from "../../../backend/pageRequests.ts";
import { nativeHost } from "../../../platform/nativeHost.ts";
import { PhotoDownload } from "../../photos/photoDownload.ts";
import { type PhotoStore, photoStore } from "../../photos/photoStore.ts";

const BUCKET = "chat";
/** A phone's host takes 2 MiB at once, but gives up what takes a weak network minutes. What got through need not go again. */
const PART_BYTES = 512 * 1024;
/** Files were once sent in parts as large as this. */
const OLD_PART_BYTES = 8 * 1024 * 1024;
/** A server that stalls is given up while somebody still waits for it; a slow connection is given the time that it needs. */
const passMs = (bytes: number): number => 60_000 + bytes / SLOW_BYTES_PER_MS;
const SLOW_BYTES_PER_MS = 4;
/** Larger ones are not opened here: they would take the memory of the watch. */
const OPEN_MAX_BYTES = 200 * 1024 * 1024;
/** A larger film would take the room of all photos. */
const KEPT_MAX_BYTES = 50 * 1024 * 1024;

/** Of a file that is sent. */
export const partCount = (size: number): number => Math.max(1, Math.ceil(size / PART_BYTES));

/** Where its parts lie. */
export function filePaths({ uploader, id, ext, parts = 1 }: ChatFile): readonly string[] {
  const path = `${uploader}/${id}`;
  return parts === 1 ? [`${path}.${ext}`] : Array.from({ length: parts }, (_, part) => `${path}.${part}.${ext}`);
}

/** False: it is not opened here. */
export const canOpen = ({ size, parts = 1 }: ChatFile, isPhone = nativeHost !== null): boolean =>
  size <= OPEN_MAX_BYTES && (!isPhone || size / parts <= pageRequestLimits.host.maxBytes);

export interface ChatFileParts {
  readonly client: Pick<BackendClient, "upload" | "signedUrls">;
  readonly fetch: (url: string, signal: AbortSignal) => Promise<Response>;
  readonly photos: Pick<PhotoStore, "kept">;
}

export class ChatFileStore {
  private readonly parts: ChatFileParts;
  private readonly listeners = new Listeners<void>();
  private readonly download: PhotoDownload;
  /** Files that the server does not have for this account. */
  private readonly missing = new Set<string>();

  constructor(parts: ChatFileParts) {
    this.parts = parts;
    this.download = new PhotoDownload({
      ...{ client: parts.client, fetch: parts.fetch, bucket: BUCKET, maxBytes: OLD_PART_BYTES },
      changed: () => this.changed(),
    });
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  /** Sends one part of a file that is cut as `partCount` says. What is there already counts as sent. */
  async upload(
    ref: ChatFile,
    part: number,
    file: Blob,
    { signal, sent }: { readonly signal: AbortSignal; readonly sent?: (bytes: number) => void },
  ): Promise<BackendError | null> {
    const path = filePaths(ref)[part] ?? "";
    const bytes = file.slice(part * PART_BYTES, (part + 1) * PART_BYTES, chatFileType(ref.ext) ?? "");
    const { problem } = await labelledCall(
      "message file",
      (given) => this.parts.client.upload(BUCKET, path, bytes, given, sent),
      { deadlineMs: passMs(bytes.size), signal },
    );
    if (problem && problem.status !== 409) return problem;
    // Whoever sent it need not fetch it.
    await this.piece(ref, path, async () => bytes);
    return null;
  }

  /** The file itself; null: it can't be had now. */
  async read(file: ChatFile): Promise<Blob | null> {
    const pieces = await Promise.all(
      filePaths(file).map((path) => this.piece(file, path, () => this.download.get(path))),
    );
    const there = pieces.filter((piece) => piece !== null);
    if (there.length === pieces.length) return new Blob(there, { type: chatFileType(file.ext) ?? "" });
    if (!this.isFailing(file)) {
      this.missing.add(file.id);
      this.changed();
    }
    return null;
  }

  /** It could not be loaded. Most are tried again by themselves. */
  isFailing(file: ChatFile): boolean {
    return this.missing.has(file.id) || filePaths(file).some((path) => this.download.isFailing(path));
  }

  /** Tries all again that could not be loaded, as does a connection that comes back. */
  retry(): void {
    this.missing.clear();
    this.download.retry();
    this.changed();
  }

  /** What shows files draws again. */
  changed(): void {
    this.listeners.tell();
  }

  forget(): void {
    this.missing.clear();
    this.download.forget();
  }

  private piece({ size }: ChatFile, path: string, fetch: () => Promise<Blob | null>): Promise<Blob | null> {
    return size > KEPT_MAX_BYTES ? fetch() : this.parts.photos.kept(path, fetch);
  }
}

export const chatFileStore = new ChatFileStore({
  ...{ client: backendClient, photos: photoStore },
  fetch: (url, signal) => nativeFetch(url, { signal }, { binary: true }),
});
