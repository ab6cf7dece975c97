// Fetches the photos that are looked at: together, by addresses that open for a while.
import { backoffMs } from "../../../src/backoff.ts";
import { labelledCall } from "../../backend/backendCall.ts";
import type { BackendClient } from "../../backend/backendClient.ts";

const BATCH_MS = 30;
const AT_ONCE = 4;
const SIGNED_S = 3600;
const FETCH_MS = 60_000;
const RETRY_MS = 5000;
const RETRY_MAX_MS = 600_000;
/** More is no photo of ours. */
const PHOTO_MAX_BYTES = 4 * 1024 * 1024;

export interface PhotoDownloadParts {
  readonly client: Pick<BackendClient, "signedUrls">;
  readonly fetch: (url: string, signal: AbortSignal) => Promise<Response>;
  readonly bucket: string;
  /** Photos that could not be loaded, or load again. */
  readonly changed: () => void;
}

type Waiter = (photo: Blob | null) => void;

export class PhotoDownload {
  private readonly parts: PhotoDownloadParts;
  private readonly waiters = new Map<string, Waiter[]>();
  private wanted = new Set<string>();
  private readonly failing = new Set<string>();
  private leaving = new AbortController();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;
  private failures = 0;

  constructor(parts: PhotoDownloadParts) {
    this.parts = parts;
  }

  /** `path`: within the bucket. Null: it can't be had now. Whoever asks for the same meanwhile shares the answer. */
  get(path: string): Promise<Blob | null> {
    return new Promise((resolve) => {
      const waiting = this.waiters.get(path);
      if (waiting) {
        waiting.push(resolve);
        return;
      }
      this.waiters.set(path, [resolve]);
      this.wanted.add(path);
      this.timer ??= setTimeout(() => void this.fetchWanted(), BATCH_MS);
    });
  }

  /** It could not be loaded, and the next try may go better. */
  isFailing(path: string): boolean {
    return this.failing.has(path);
  }

  /** The screens ask again for what they show. */
  retry(): void {
    clearTimeout(this.retryTimer);
    this.retryTimer = undefined;
    if (this.failing.size === 0) return;
    this.failing.clear();
    this.parts.changed();
  }

  /** Another account, or none: nobody gets what was asked before. */
  forget(): void {
    this.leaving.abort();
    this.leaving = new AbortController();
    clearTimeout(this.timer);
    clearTimeout(this.retryTimer);
    this.timer = undefined;
    this.retryTimer = undefined;
    this.failures = 0;
    this.wanted.clear();
    this.failing.clear();
    for (const path of [...this.waiters.keys()]) this.answer(path, null);
  }

  private async fetchWanted(): Promise<void> {
    this.timer = undefined;
    const paths = [...this.wanted];
    this.wanted = new Set();
    const { signal } = this.leaving;
    const { client, bucket } = this.parts;
    let urls: ReadonlyMap<string, string> = new Map();
    const { problem } = await labelledCall(
      "photo sign",
      async (given) => {
        const answer = await client.signedUrls(bucket, paths, SIGNED_S, given);
        urls = answer.urls;
        return { data: null, error: answer.error, status: answer.error?.status ?? 200 };
      },
      { signal },
    );
    if (signal.aborted) return;
    let hasFailed = false;
    const next = async (): Promise<void> => {
      for (let path = paths.shift(); path !== undefined; path = paths.shift()) {
        const url = urls.get(path);
        const photo = url === undefined ? null : await this.fetchOne(url, signal);
        if (signal.aborted) return;
        // Without an address it is not there for this account.
        const isFailed = photo === null && (url !== undefined || problem !== null);
        hasFailed ||= isFailed;
        if (isFailed) this.failing.add(path);
        else this.failing.delete(path);
        this.answer(path, photo);
      }
    };
    await Promise.all(Array.from({ length: Math.min(AT_ONCE, paths.length) }, next));
    if (signal.aborted) return;
    if (!hasFailed) this.failures = 0;
    else if (this.retryTimer === undefined) {
      this.failures += 1;
      this.retryTimer = setTimeout(() => this.retry(), backoffMs(this.failures, RETRY_MS, RETRY_MAX_MS));
      this.parts.changed();
    }
  }

  private async fetchOne(url: string, signal: AbortSignal): Promise<Blob | null> {
    try {
      const response = await this.parts.fetch(url, AbortSignal.any([signal, AbortSignal.timeout(FETCH_MS)]));
      if (!response.ok || Number(response.headers.get("content-length") ?? 0) > PHOTO_MAX_BYTES) return null;
      const bytes = await response.arrayBuffer();
      return bytes.byteLength > PHOTO_MAX_BYTES ? null : new Blob([bytes], { type: "image/jpeg" });
    } catch {
      return null;
    }
  }

  private answer(path: string, photo: Blob | null): void {
    const waiting = this.waiters.get(path) ?? [];
    this.waiters.delete(path);
    for (const resolve of waiting) resolve(photo);
  }
}
