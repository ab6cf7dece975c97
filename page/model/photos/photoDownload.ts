// Fetches the photos that are looked at: together, by addresses that open for a while.
import { backoffMs } from "../../../src/backoff.ts";
import { readBytes } from "../../../storage/blocks/fetchWithDeadlines.ts";
import { labelledCall } from "../../backend/backendCall.ts";
import type { BackendClient } from "../../backend/backendClient.ts";
import { firstWordMs } from "../../backend/nativeFetch.ts";

const BATCH_MS = 30;
const AT_ONCE = 4;
const SIGNED_S = 3600;
/** A weak network may take its time, as long as anything comes. */
const SILENT_MS = 30_000;
const RETRY_MS = 5000;
const RETRY_MAX_MS = 600_000;
export interface PhotoDownloadParts {
  readonly client: Pick<BackendClient, "signedUrls">;
  readonly fetch: (url: string, signal: AbortSignal) => Promise<Response>;
  readonly bucket: string;
  /** More is no file of ours. */
  readonly maxBytes: number;
  /** Photos that could not be loaded, or load again. */
  readonly changed: () => void;
}

type Waiter = (photo: Blob | null) => void;

export class PhotoDownload {
  private readonly parts: PhotoDownloadParts;
  private readonly waiters = new Map<string, Waiter[]>();
  private wanted = new Set<string>();
  /** Those to fetch next come first. */
  private line: (readonly [path: string, url: string])[] = [];
  private fetching = 0;
  private readonly failing = new Set<string>();
  private hasFailed = false;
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
      this.timer ??= setTimeout(() => void this.signWanted(), BATCH_MS);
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
    this.line = [];
    this.fetching = 0;
    this.failing.clear();
    this.hasFailed = false;
    for (const path of [...this.waiters.keys()]) this.answer(path, null);
  }

  private async signWanted(): Promise<void> {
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
    const signed = paths.flatMap((path) => {
      const url = urls.get(path);
      if (url !== undefined) return [[path, url] as const];
      // Without an address it is not there for this account.
      this.end(path, null, problem !== null);
      return [];
    });
    // What was asked for last is what somebody looks at now.
    this.line = [...signed, ...this.line];
    while (this.fetching < AT_ONCE && this.line.length > 0) void this.fetchLine(signal);
    this.settle();
  }

  private async fetchLine(signal: AbortSignal): Promise<void> {
    this.fetching += 1;
    for (let next = this.line.shift(); next; next = this.line.shift()) {
      const [path, url] = next;
      const photo = await this.fetchOne(url, signal);
      if (signal.aborted) return;
      this.end(path, photo, photo === null);
    }
    this.fetching -= 1;
    this.settle();
  }

  private end(path: string, photo: Blob | null, isFailed: boolean): void {
    if (isFailed) this.failing.add(path);
    else this.failing.delete(path);
    this.answer(path, photo);
    if (!isFailed) return;
    this.hasFailed = true;
    this.parts.changed();
  }

  /** Once nothing is on its way: those that failed are tried again in a while. */
  private settle(): void {
    if (this.fetching > 0) return;
    if (!this.hasFailed) this.failures = 0;
    else if (this.retryTimer === undefined) {
      this.failures += 1;
      this.retryTimer = setTimeout(() => this.retry(), backoffMs(this.failures, RETRY_MS, RETRY_MAX_MS));
    }
    this.hasFailed = false;
  }

  private async fetchOne(url: string, signal: AbortSignal): Promise<Blob | null> {
    const { fetch, maxBytes } = this.parts;
    const silence = new AbortController();
    const silent = () => silence.abort(new DOMException("The server said nothing", "TimeoutError"));
    let timer = setTimeout(silent, firstWordMs);
    const heard = () => {
      clearTimeout(timer);
      timer = setTimeout(silent, SILENT_MS);
    };
    try {
      const response = await fetch(url, AbortSignal.any([signal, silence.signal]));
      heard();
      if (!response.ok || Number(response.headers.get("content-length") ?? 0) > maxBytes) return null;
      return new Blob([await readBytes(response, maxBytes, heard)], { type: "image/jpeg" });
    } catch {
      return null;
    } finally {
      clearTimeout(timer);
    }
  }

  private answer(path: string, photo: Blob | null): void {
    const waiting = this.waiters.get(path) ?? [];
    this.waiters.delete(path);
    for (const resolve of waiting) resolve(photo);
  }
}
