// Every photo that the account sends or looks at.

import { backoffMs } from "../../../src/backoff.ts";
import { t } from "../../../src/i18n/index.ts";
import { type KvStore, openKvStore, STRICT_DURABILITY } from "../../../storage/database.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { labelledCall } from "../../backend/backendCall.ts";
import { type BackendClient, backendClient } from "../../backend/backendClient.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import { nativeFetch } from "../../backend/nativeFetch.ts";
import { type Alone, aloneAs } from "../../run/oneTab.ts";
import { timeId } from "../../run/timeId.ts";
import { type AccountStore, accountStore } from "../account/accountStore.ts";
import { type Outbox, outbox } from "../outbox/outbox.ts";
import type { Outcome } from "../outcome.ts";
import { PhotoCache } from "./photoCache.ts";
import { PhotoDownload } from "./photoDownload.ts";
import type { EncodedPhoto } from "./photoEncoder.ts";
import { PHOTO_BUCKET, photoPath, sendPhoto, type UploadOutcome } from "./photoUpload.ts";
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

const QUEUED = "photo:";
const OWNER = "owner";
const CACHE = "quillomarn-photos";
const RETRY_MS = 5000;
const RETRY_MAX_MS = 600_000;
/** Another tab sends; when nothing was heard of it for so long, it may have been closed. */
const OTHER_TAB_MS = 60_000;
/** Whoever looks at a photo that has not gone by then reads that it waits. */
const SLOW_MS = 10_000;

export interface PhotoStoreParts {
  readonly account: Pick<AccountStore, "snapshot" | "subscribe" | "afterAccountExit">;
  readonly client: Pick<BackendClient, "rpc" | "upload" | "signedUrls">;
  readonly outbox: Pick<Outbox, "add" | "holds" | "onDrop" | "onChange">;
  readonly kv: KvStore;
  readonly cache: PhotoCache;
  readonly fetch: (url: string, signal: AbortSignal) => Promise<Response>;
  readonly online: () => boolean;
  /** One tab sends. */
  readonly alone: Alone;
  /** Tells the other tabs. */
  readonly channel: Pick<BroadcastChannel, "postMessage" | "addEventListener"> | null;
}

export class PhotoStore {
  private readonly parts: PhotoStoreParts;
  private readonly listeners = new Listeners<void>();
  private readonly download: PhotoDownload;
  private queued: ReadonlyMap<string, QueuedPhoto> = new Map();
  /** Sent by this page: lists that were read before don't know them. */
  private readonly arrived = new Map<string, ListedPhoto>();
  private readonly removed = new Set<string>();
  private account: string | null = null;
  /** Every account is opened and wiped before anything else is done. */
  private switching: Promise<void> = Promise.resolve();
  private leaving = new AbortController();
  private pumping: Promise<void> | null = null;
  private isAnotherDue = false;
  private failures = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** The first in the queue does not get through: those behind it wait too. */
  private isHeldUp = false;

  constructor(parts: PhotoStoreParts) {
    this.parts = parts;
    const { account, outbox: writes, channel } = parts;
    this.download = new PhotoDownload({
      ...{ client: parts.client, fetch: parts.fetch, bucket: PHOTO_BUCKET },
      changed: () => this.listeners.tell(),
    });
    const take = () => this.setAccount(account.snapshot.user?.id ?? null);
    account.subscribe(take);
    account.afterAccountExit(() => {
      const left = this.account;
      this.setAccount(null);
      return this.inTurn(() => this.wipe(left));
    });
    writes.onDrop((ids) => this.dropAfter(ids));
    // A write has gone: its photos may follow.
    writes.onChange(() => {
      if ([...this.queued.values()].some(({ after }) => after !== null)) void this.send();
    });
    channel?.addEventListener("message", () => {
      void this.inTurn(() => this.readQueue());
      this.sendIn(OTHER_TAB_MS);
    });
    take();
  }

  /** Answers the photo's id once the device keeps it; fails with the words to show. */
  async queue(target: PhotoTarget, photo: EncodedPhoto, options: QueueOptions = {}): Promise<string> {
    await this.switching;
    const { account } = this;
    if (account === null) throw new Error(t("posts.photos.signIn"));
    const id = options.id ?? timeId();
    const queued = newQueuedPhoto({ id, account, target }, photo, options);
    if (!(await this.save(queued))) throw new Error(t("posts.photos.notKept"));
    void this.send();
    return id;
  }

  /** `photos`: the new ones among the entry's, by their ids. The device keeps all or none: it never goes without one. */
  async queueLogEntry(
    entry: Omit<LogEntryPhotos, "at">,
    photos: readonly { readonly id: string; readonly enc: EncodedPhoto }[],
  ): Promise<void> {
    await this.switching;
    const { account } = this;
    if (account === null) throw new Error(t("posts.photos.signIn"));
    const queued = photos.map(({ id, enc }) => {
      const target = { kind: "log", entry: { ...entry, at: entry.photos.indexOf(id) } } as const;
      return newQueuedPhoto({ id, account, target }, enc);
    });
    if (!(await this.save(...queued))) throw new Error(t("posts.photos.notKept"));
    void this.send();
  }

  /** The picture itself; null: it can't be had now. */
  async photo(id: string, size: PhotoSize): Promise<Blob | null> {
    await this.switching;
    const { account } = this;
    if (account === null) return null;
    const key = `${id}-${size}`;
    const { cache } = this.parts;
    const held = this.queued.get(id)?.[size] ?? (await cache.read(key));
    if (held) return account === this.account ? held : null;
    const photo = await this.download.get(photoPath(id, size));
    if (account !== this.account) return null;
    if (photo) void cache.put(key, photo);
    return photo;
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
    const { state, message, waiting, after } = photo;
    if (state === "failed") return { state, message };
    const isWaiting = waiting || after !== null || this.isHeldUp || !this.parts.online();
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
    await this.drop(waiting.map((photo) => photo.id));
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
    if (photo) await this.save({ ...photo, state: "queued", message: "" });
    void this.send();
  }

  async remove(id: string): Promise<Outcome> {
    const photo = this.queued.get(id);
    if (photo) await this.drop([id]);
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
    if (this.queued.get(id)?.after != null) await this.drop([id]);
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
    this.failures = 0;
    this.setHeldUp(false);
    void this.send();
    this.download.retry();
  }

  /** Sends what can go now. Answers when all of it was tried. */
  send(): Promise<void> {
    this.isAnotherDue = this.pumping !== null;
    this.pumping ??= this.pump().finally(() => {
      this.pumping = null;
      // Asked for just as the last round had ended.
      if (this.isAnotherDue) void this.send();
    });
    return this.pumping;
  }

  private async pump(): Promise<void> {
    do {
      this.isAnotherDue = false;
      await this.switching;
      await this.parts.alone(() => this.sendAll()).catch((error) => console.warn("photos:", error));
    } while (this.isAnotherDue);
  }

  private async sendAll(): Promise<void> {
    const { signal } = this.leaving;
    clearTimeout(this.timer);
    await this.readQueue();
    const queued = [...this.queued.values()].filter(({ state }) => state === "queued");
    for (const { id } of queued.sort((a, b) => (a.id < b.id ? -1 : 1))) {
      const waiting = this.queued.get(id);
      if (!this.parts.online() || signal.aborted) return;
      if (!waiting || (waiting.after !== null && (await this.parts.outbox.holds(waiting.after)))) continue;
      const photo = { ...waiting, after: null, waiting: false };
      await this.save(photo);
      const slow = setTimeout(() => this.setHeldUp(true), SLOW_MS);
      const outcome = await sendPhoto(photo, {
        client: this.parts.client,
        outbox: this.parts.outbox,
        save: (step) => (this.queued.has(id) ? this.save(step) : Promise.resolve(false)),
        replaced: (old) => this.forget(old),
        isLastOfEntry: (one) => this.isLastOfEntry(one),
        signal,
      });
      clearTimeout(slow);
      if (signal.aborted) return;
      this.setHeldUp(outcome.kind === "retry");
      const now = this.queued.get(id);
      if (now && !(await this.settle(now, outcome))) return;
    }
  }

  private setHeldUp(isHeldUp: boolean): void {
    if (isHeldUp === this.isHeldUp) return;
    this.isHeldUp = isHeldUp;
    this.listeners.tell();
  }

  /** Answers whether those behind it may go. */
  private async settle(photo: QueuedPhoto, outcome: UploadOutcome): Promise<boolean> {
    const { id, target, replaces, order, f, t: thumb } = photo;
    switch (outcome.kind) {
      case "done":
        this.failures = 0;
        this.arrived.set(id, { id, target, replaces, order });
        await this.parts.cache.put(`${id}-t`, thumb);
        await this.parts.cache.put(`${id}-f`, f);
        await this.drop([id]);
        return true;
      case "gone":
        await this.drop([id]);
        return true;
      case "refused":
        await this.save({ ...photo, state: "failed", message: outcome.message, waiting: false });
        return true;
      case "retry":
        await this.save({ ...photo, waiting: true });
        this.failures += 1;
        this.sendIn(backoffMs(this.failures, RETRY_MS, RETRY_MAX_MS));
        return false;
    }
  }

  private sendIn(ms: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.send(), ms);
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

  private setAccount(account: string | null): void {
    if (account === this.account) return;
    this.account = account;
    this.leaving.abort();
    this.leaving = new AbortController();
    clearTimeout(this.timer);
    this.failures = 0;
    this.isHeldUp = false;
    this.queued = new Map();
    this.arrived.clear();
    this.removed.clear();
    this.download.forget();
    this.listeners.tell();
    if (account === null) return;
    void this.inTurn(() => this.open(account)).then(() => this.send());
  }

  private inTurn(run: () => Promise<void>): Promise<void> {
    this.switching = this.switching.then(run).catch((error) => console.warn("photos:", error));
    return this.switching;
  }

  private async open(account: string): Promise<void> {
    const { kv, cache } = this.parts;
    if ((await kv.get(OWNER)) !== account) {
      await cache.empty();
      await kv.put(OWNER, account);
    }
    await cache.restore();
    await this.readQueue();
  }

  /** What others have not sent yet stays theirs: a sign-in that was lost may come back. */
  private async wipe(left: string | null): Promise<void> {
    const { kv, cache } = this.parts;
    await cache.empty();
    const entries = await kv.entries();
    const own = entries.filter(([key, value]) => key.startsWith(QUEUED) && parseQueuedPhoto(value)?.account === left);
    await kv.delete(OWNER, ...own.map(([key]) => key));
  }

  /** Another tab may have added and sent some. */
  private async readQueue(): Promise<void> {
    const { account } = this;
    if (account === null) return;
    const entries = await this.parts.kv.entries();
    if (account !== this.account) return;
    const photos = entries.flatMap(([key, value]) => (key.startsWith(QUEUED) && parseQueuedPhoto(value)) || []);
    this.queued = new Map(photos.flatMap((photo) => (photo.account === account ? [[photo.id, photo]] : [])));
    this.listeners.tell();
  }

  private async save(...photos: readonly QueuedPhoto[]): Promise<boolean> {
    const isKept = await this.parts.kv.putAll(photos.map((photo) => [QUEUED + photo.id, photo]));
    if (photos.some(({ account }) => account !== this.account)) return isKept;
    if (isKept) this.queued = new Map([...this.queued, ...photos.map((photo) => [photo.id, photo] as const)]);
    this.changed();
    return isKept;
  }

  private async drop(ids: readonly string[]): Promise<void> {
    await this.parts.kv.delete(...ids.map((id) => QUEUED + id));
    this.queued = new Map([...this.queued].filter(([id]) => !ids.includes(id)));
    this.changed();
  }

  /** The writes that these photos belong to were dropped. */
  private async dropAfter(writes: readonly string[]): Promise<void> {
    const going = [...this.queued.values()].filter(({ after }) => after !== null && writes.includes(after));
    if (going.length > 0) await this.drop(going.map(({ id }) => id));
  }

  private forget(id: string): void {
    this.removed.add(id);
    for (const size of ["f", "t"]) void this.parts.cache.delete(`${id}-${size}`);
  }

  private changed(): void {
    this.parts.channel?.postMessage(null);
    this.listeners.tell();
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
