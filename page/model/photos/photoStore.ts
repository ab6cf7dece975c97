// Every photo that the account sends or looks at.

import { t } from "../../../src/i18n/index.ts";
import { openKvStore, STRICT_DURABILITY } from "../../../storage/database.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { labelledCall } from "../../backend/backendCall.ts";
import { type BackendClient, backendClient } from "../../backend/backendClient.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import { nativeFetch } from "../../backend/nativeFetch.ts";
import { aloneAs } from "../../run/oneTab.ts";
import { timeId } from "../../run/timeId.ts";
import { accountStore } from "../account/accountStore.ts";
import { type Outbox, outbox } from "../outbox/outbox.ts";
import type { Outcome } from "../outcome.ts";
import { PhotoCache } from "./photoCache.ts";
import { PhotoDownload } from "./photoDownload.ts";
import type { EncodedPhoto } from "./photoEncoder.ts";
import { PHOTO_BUCKET, photoPath, sendPhoto } from "./photoUpload.ts";
import {
  type ListedPhoto,
  type LogEntryPhotos,
  mergeQueuedPhotos,
  newQueuedPhoto,
  type PhotoSize,
  type PhotoState,
  type PhotoTarget,
  parseQueuedPhoto,
  type QueuedPhoto,
  type QueueOptions,
  type WaitingLogEntry,
  waitingLogEntries,
} from "./queuedPhoto.ts";
import { UploadQueue, type UploadQueueHost } from "./uploadQueue.ts";

const QUEUED = "photo:";
const OWNER = "owner";
const CACHE = "quillomarn-photos";
/** More is no photo of ours. */
const PHOTO_MAX_BYTES = 4 * 1024 * 1024;

export interface PhotoStoreParts extends UploadQueueHost {
  readonly client: Pick<BackendClient, "rpc" | "upload" | "signedUrls">;
  readonly outbox: Pick<Outbox, "add" | "heldIds" | "onDrop" | "onChange">;
  readonly cache: PhotoCache;
  readonly fetch: (url: string, signal: AbortSignal) => Promise<Response>;
}

export class PhotoStore {
  private readonly parts: PhotoStoreParts;
  private readonly listeners = new Listeners<void>();
  private readonly download: PhotoDownload;
  private readonly uploads: UploadQueue<QueuedPhoto>;
  /** Sent by this page: lists that were read before don't know them. */
  private readonly arrived = new Map<string, ListedPhoto>();
  private readonly removed = new Set<string>();

  constructor(parts: PhotoStoreParts) {
    this.parts = parts;
    const { client, outbox: writes, cache, kv } = parts;
    this.download = new PhotoDownload({
      ...{ client, fetch: parts.fetch, bucket: PHOTO_BUCKET, maxBytes: PHOTO_MAX_BYTES },
      changed: () => this.listeners.tell(),
    });
    this.uploads = new UploadQueue<QueuedPhoto>({
      ...{ ...parts, prefix: QUEUED, parse: parseQueuedPhoto },
      readyNow: async () => {
        const held = await writes.heldIds();
        return (photo) => (photo.after !== null && held.has(photo.after) ? null : { ...photo, after: null });
      },
      send: (photo, save, signal) =>
        sendPhoto(photo, {
          ...{ client, outbox: writes, save, signal },
          replaced: (old) => this.forget(old),
          isLastOfEntry: (one) => this.isLastOfEntry(one),
        }),
      sent: async ({ id, target, replaces, order, f, t: thumb }) => {
        this.arrived.set(id, { id, target, replaces, order });
        await cache.put(`${id}-t`, thumb);
        await cache.put(`${id}-f`, f);
      },
      left: () => {
        this.arrived.clear();
        this.removed.clear();
        this.download.forget();
      },
      opening: async (account) => {
        if ((await kv.get(OWNER)) !== account) {
          await cache.empty();
          await kv.put(OWNER, account);
        }
        await cache.restore();
      },
      wiping: async () => {
        await cache.empty();
        await kv.delete(OWNER);
      },
      changed: () => this.listeners.tell(),
    });
    writes.onDrop((ids) => this.dropAfter(ids));
    // A write has gone: its photos may follow.
    writes.onChange(() => {
      if ([...this.queued.values()].some(({ after }) => after !== null)) void this.send();
    });
  }

  private get queued(): ReadonlyMap<string, QueuedPhoto> {
    return this.uploads.items;
  }

  /** Answers the photo's id once the device keeps it; fails with the words to show. */
  async queue(target: PhotoTarget, photo: EncodedPhoto, options: QueueOptions = {}): Promise<string> {
    const account = await this.uploads.openAccount();
    if (account === null) throw new Error(t("posts.photos.signIn"));
    const id = options.id ?? timeId();
    const queued = newQueuedPhoto({ id, account, target }, photo, options);
    if (!(await this.uploads.save(queued))) throw new Error(t("posts.photos.notKept"));
    void this.send();
    return id;
  }

  /** `photos`: the new ones among the entry's, by their ids. The device keeps all or none: it never goes without one. */
  async queueLogEntry(
    entry: Omit<LogEntryPhotos, "at">,
    photos: readonly { readonly id: string; readonly enc: EncodedPhoto }[],
  ): Promise<void> {
    const account = await this.uploads.openAccount();
    if (account === null) throw new Error(t("posts.photos.signIn"));
    const queued = photos.map(({ id, enc }) => {
      const target = { kind: "log", entry: { ...entry, at: entry.photos.indexOf(id) } } as const;
      return newQueuedPhoto({ id, account, target }, enc);
    });
    if (!(await this.uploads.save(...queued))) throw new Error(t("posts.photos.notKept"));
    void this.send();
  }

  /** The picture itself; null: it can't be had now. */
  async photo(id: string, size: PhotoSize): Promise<Blob | null> {
    await this.uploads.openAccount();
    const queued = this.queued.get(id)?.[size];
    return queued ?? this.kept(`${id}-${size}`, () => this.download.get(photoPath(id, size)));
  }

  /** What the device keeps under the key, or what is fetched, which it keeps then: also files that are no photos of ours. */
  async kept(key: string, fetch: () => Promise<Blob | null>): Promise<Blob | null> {
    const account = await this.uploads.openAccount();
    if (account === null) return null;
    const { cache } = this.parts;
    const held = await cache.read(key);
    if (held) return account === this.uploads.account ? held : null;
    const file = await fetch();
    if (account !== this.uploads.account) return null;
    if (file) void cache.put(key, file);
    return file;
  }

  /** It could not be loaded; `retryLoading` tries again, as does a connection that comes back. */
  isFailing(id: string, size: PhotoSize): boolean {
    return this.download.isFailing(photoPath(id, size));
  }

  retryLoading(): void {
    this.download.retry();
  }

  /** The target's photos with those that still wait, and without those just removed. */
  merged(target: PhotoTarget, ids: readonly string[]): readonly string[] {
    const newer: readonly ListedPhoto[] = [...this.arrived.values(), ...this.queued.values()];
    return mergeQueuedPhotos(newer, target, ids).filter((id) => !this.removed.has(id));
  }

  /** Before photos are read. The answer is called after that: what had arrived by now stands in their lists. */
  reading(isRead: (target: PhotoTarget) => boolean): () => void {
    const known = [...this.arrived.values()].filter(({ target }) => isRead(target));
    return () => {
      for (const { id } of known) this.arrived.delete(id);
    };
  }

  /** Null: the backend has it. */
  state(id: string): PhotoState | null {
    const photo = this.queued.get(id);
    if (!photo) return null;
    const { state, message, after } = photo;
    if (state === "failed") return { state, message };
    const isWaiting = after !== null || this.uploads.isWaiting(photo);
    return { state: isWaiting ? "waiting" : "sending", message: "" };
  }

  /** Those that wait for one kind of target, the oldest first. */
  waitingFor<Kind extends PhotoTarget["kind"]>(
    kind: Kind,
  ): readonly { readonly id: string; readonly target: Extract<PhotoTarget, { kind: Kind }> }[] {
    const isOfKind = (target: PhotoTarget): target is Extract<PhotoTarget, { kind: Kind }> => target.kind === kind;
    return [...this.queued.values()]
      .sort((a, b) => (a.id < b.id ? -1 : 1))
      .flatMap(({ id, target }) => (isOfKind(target) ? [{ id, target }] : []));
  }

  /** Log entries that wait for photos of theirs. */
  get pendingLogEntries(): readonly WaitingLogEntry[] {
    return waitingLogEntries(this.queued.values(), (id) => this.state(id));
  }

  /** Drops all photos of such an entry at once, so that none of them takes it along as the last one. */
  async dropLogEntry({ id, edit }: Pick<WaitingLogEntry, "id" | "edit">): Promise<void> {
    const isOfEntry = ({ target }: ListedPhoto) =>
      target.kind === "log" && target.entry.id === id && target.entry.edit === edit;
    const waiting = [...this.queued.values()].filter(isOfEntry);
    await this.uploads.drop(waiting.map((photo) => photo.id));
    // The backend knows of these.
    const known = [...waiting.filter(({ begun }) => begun), ...[...this.arrived.values()].filter(isOfEntry)];
    for (const photo of known) void this.remove(photo.id);
  }

  /** How many wait to be sent. */
  get waitingCount(): number {
    return this.queued.size;
  }

  /** Sends a refused one again. */
  async retry(id: string): Promise<void> {
    const photo = this.queued.get(id);
    if (photo) await this.uploads.save({ ...photo, state: "queued", message: "" });
    void this.send();
  }

  async remove(id: string): Promise<Outcome> {
    const photo = this.queued.get(id);
    if (photo) await this.uploads.drop([id]);
    // Of one that was begun the backend knows.
    if (!photo || photo.begun) {
      const { problem } = await labelledCall("photo delete", (signal) =>
        this.parts.client.rpc("photo_delete", { p_id: id }, signal),
      );
      if (problem && !photo) return { ok: false, message: problemWords(problem) };
    }
    this.forget(id);
    this.listeners.tell();
    return { ok: true };
  }

  /** A photo taken out of a form again: it goes no more with the write that it waits for. */
  async takeBack(id: string): Promise<void> {
    if (this.queued.get(id)?.after != null) await this.uploads.drop([id]);
  }

  /** All photos of one thing, each of them sent. */
  async order(ids: readonly string[]): Promise<Outcome> {
    const { problem } = await labelledCall("photo order", (signal) =>
      this.parts.client.rpc("photo_order", { p_ids: ids }, signal),
    );
    return problem ? { ok: false, message: problemWords(problem) } : { ok: true };
  }

  /** Hears of photos that come, go, are sent or could not be loaded. */
  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  /** There is a connection again. */
  backOnline(): void {
    this.uploads.backOnline();
    this.download.retry();
  }

  /** Sends what can go now. Answers when all of it was tried. */
  send(): Promise<void> {
    return this.uploads.send();
  }

  private isLastOfEntry({ id, target }: QueuedPhoto): boolean {
    if (target.kind !== "log") return true;
    const { entry } = target;
    return ![...this.queued.values()].some(
      (other) =>
        other.id !== id &&
        other.target.kind === "log" &&
        other.target.entry.id === entry.id &&
        other.target.entry.edit === entry.edit,
    );
  }

  /** The writes that these photos belong to were dropped. */
  private async dropAfter(writes: readonly string[]): Promise<void> {
    const going = [...this.queued.values()].filter(({ after }) => after !== null && writes.includes(after));
    if (going.length > 0) await this.uploads.drop(going.map(({ id }) => id));
  }

  private forget(id: string): void {
    this.removed.add(id);
    for (const size of ["f", "t"]) void this.parts.cache.delete(`${id}-${size}`);
  }
}

const kv = openKvStore("quillomarn-photos", globalThis.indexedDB, STRICT_DURABILITY.durability);
const hasCaches = "caches" in globalThis;

export const photoStore = new PhotoStore({
  ...{ account: accountStore, client: backendClient, outbox, kv },
  cache: new PhotoCache({
    kv,
    open: async () => (hasCaches ? caches.open(CACHE) : null),
    wipe: async () => hasCaches && caches.delete(CACHE),
  }),
  fetch: (url, signal) => nativeFetch(url, { signal }, { binary: true }),
  online: () => navigator.onLine,
  alone: aloneAs("quillomarn-photos-sending"),
  channel: typeof BroadcastChannel === "undefined" ? null : new BroadcastChannel("quillomarn-photos"),
});
