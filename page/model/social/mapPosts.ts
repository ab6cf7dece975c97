// The posts that the page knows: those around the chart's view, the account's own, and those that wait on this device.
import { AccountList } from "../../../src/accountList.ts";
import type { Bbox } from "../../../src/geo.ts";
import { listOf } from "../../../src/json.ts";
import { isUp, type MapPost, postFromRow } from "../../../src/social/mapPost.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { answeredRows, type CallBackend, callBackend } from "../../backend/backendCall.ts";
import { sentBox } from "../boats/socialCache.ts";
import type { Outbox } from "../outbox/outbox.ts";
import type { Outcome } from "../outcome.ts";
import type { PhotoStore } from "../photos/photoStore.ts";
import { unsentPosts } from "./unsentPosts.ts";

const POSTS_FRESH_MS = 60_000;
const POSTS_MIN_GAP_MS = 10_000;
/** Of posts that were read one by one. */
const KEPT_MAX = 200;

export interface MapPostsParts {
  readonly outbox: Pick<Outbox, "items" | "state" | "onChange" | "onDrop" | "remove">;
  readonly photos: Pick<PhotoStore, "waitingFor" | "state" | "onChange" | "remove">;
  readonly call?: CallBackend;
  readonly monotonicMs?: () => number;
}

export class MapPosts {
  private readonly parts: MapPostsParts;
  private readonly call: CallBackend;
  private readonly monotonicMs: () => number;
  private readonly listeners = new Listeners<void>();
  /** The account's own, the newest first. */
  readonly own: AccountList<MapPost>;
  private account: string | null = null;
  private around: readonly MapPost[] = [];
  private unsent: readonly MapPost[] = [];
  /** They have left this device, and no answer has them yet. */
  private readonly sent = new Map<string, MapPost>();
  /** Read one by one, the latest last. */
  private readonly single = new Map<string, MapPost>();
  private readonly asked = new Set<string>();
  private readonly none = new Set<string>();
  /** Taken back before they left the device. */
  private readonly dropped = new Set<string>();
  private readonly opened = new Set<string>();
  private reading = { isRunning: false, isOwed: false, startedMs: Number.NEGATIVE_INFINITY, area: "" };
  private timer: ReturnType<typeof setTimeout> | undefined;
  private area: () => Bbox | null = () => null;

  constructor(parts: MapPostsParts) {
    this.parts = parts;
    this.call = parts.call ?? callBackend;
    this.monotonicMs = parts.monotonicMs ?? (() => performance.now());
    this.own = new AccountList(
      async () => this.postsOf(answeredRows(await this.ask("my_posts", {}))),
      () => this.listeners.tell(),
    );
    const { outbox, photos } = parts;
    outbox.onChange(() => this.writesChanged());
    photos.onChange(() => this.writesChanged());
    outbox.onDrop(async (ids) => {
      for (const id of ids) {
        this.dropped.add(id);
        this.sent.delete(id);
      }
    });
  }

  /** `area`: where the chart is looked at; null while nobody looks, or its posts are switched off. */
  start(area: () => Bbox | null): void {
    this.area = area;
    this.read();
  }

  setAccount(account: string | null): void {
    if (account === this.account) return;
    this.account = account;
    this.around = [];
    this.unsent = [];
    for (const known of [this.sent, this.single, this.asked, this.none, this.opened, this.dropped]) known.clear();
    clearTimeout(this.timer);
    this.reading = { isRunning: false, isOwed: false, startedMs: Number.NEGATIVE_INFINITY, area: "" };
    this.own.setAccount(account);
    this.writesChanged();
    this.read(true);
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  /** Those that wait on this device, the oldest first. */
  get waiting(): readonly MapPost[] {
    return this.unsent;
  }

  /** Those of them that the backend did not take. */
  get refused(): readonly MapPost[] {
    return this.unsent.filter(({ pending }) => pending?.state === "failed");
  }

  /** Those that are on the chart now, each once. */
  onChart(nowMs: number): readonly MapPost[] {
    const posts = new Map([...this.around, ...this.sent.values(), ...this.unsent].map((post) => [post.id, post]));
    return [...posts.values()].filter((post) => isUp(post, nowMs));
  }

  /** As it was read last. */
  find(id: string): MapPost | null {
    const lists = [this.unsent, [...this.single.values()], this.around, this.own.rows, [...this.sent.values()]];
    for (const list of lists) {
      const post = list.find((one) => one.id === id);
      if (post) return post;
    }
    return null;
  }

  /** The first question about one that is not known reads it; its answer is told to the listeners. */
  titleOf(id: string): string | null {
    const known = this.find(id);
    if (!known && this.account !== null && !this.asked.has(id)) {
      this.asked.add(id);
      void this.readOne(id);
    }
    return known?.title ?? null;
  }

  /** The backend was asked, and has none of that id for this account. */
  isNone(id: string): boolean {
    return this.none.has(id);
  }

  /** Takes back one that waits here. False: it is on its way. */
  async discard(id: string): Promise<boolean> {
    const { outbox, photos } = this.parts;
    const photo = photos.waitingFor("map_post").find(({ target }) => target.post.id === id);
    this.dropped.add(id);
    const isGone = photo ? (await photos.remove(photo.id)).ok : outbox.state(id) === null || (await outbox.remove(id));
    if (!isGone) this.dropped.delete(id);
    this.sent.delete(id);
    this.listeners.tell();
    return isGone;
  }

  /** Null: there is none, or not for this account. "failed": nobody knows. */
  async readOne(id: string): Promise<MapPost | null | "failed"> {
    const { account } = this;
    if (account === null) return "failed";
    const { data, problem } = await this.call("map_post", { p_id: id });
    if (problem || account !== this.account) return "failed";
    const post = postFromRow(data, this.opened);
    this.single.delete(id);
    if (post) this.single.set(id, post);
    else {
      this.none.add(id);
      this.around = this.around.filter((one) => one.id !== id);
    }
    for (const oldest of this.single.keys()) {
      if (this.single.size <= KEPT_MAX) break;
      this.single.delete(oldest);
    }
    this.listeners.tell();
    return post;
  }

  /** Its card was opened here. */
  markSeen(id: string): void {
    if (this.opened.has(id)) return;
    this.opened.add(id);
    this.around = this.around.map((post) => (post.id === id ? { ...post, seen: true } : post));
    this.listeners.tell();
  }

  /** Shows at once, and is taken back when it is refused. */
  async like(id: string, on: boolean): Promise<Outcome> {
    const { account } = this;
    const before = this.find(id);
    if (!before || before.liked === on) return { ok: true };
    const show = (liked: boolean) => {
      const post = this.find(id);
      if (post && post.liked !== liked) this.change({ ...post, liked, likes: post.likes + (liked ? 1 : -1) });
    };
    show(on);
    const { problem } = await this.call("like", { p_kind: "post", p_id: id, p_on: on });
    if (problem && account === this.account) show(!on);
    return { ok: problem === null };
  }

  /** It leaves the chart for everybody. */
  async close(id: string): Promise<Outcome> {
    const { account } = this;
    const { problem } = await this.call("map_post_close", { p_id: id });
    if (problem) return { ok: false };
    if (account !== this.account) return { ok: true };
    this.sent.delete(id);
    const post = this.find(id);
    if (post) this.change({ ...post, closed: true, live: false });
    void this.own.read();
    this.read(true);
    return { ok: true };
  }

  /** Reads those around the chart's view when that is due; `isForced`: though they were read a moment ago. */
  read(isForced = false): void {
    const { reading } = this;
    const area = this.account === null ? null : this.area();
    if (!area) return;
    if (reading.isRunning) {
      reading.isOwed ||= isForced;
      return;
    }
    clearTimeout(this.timer);
    if (!isForced) {
      const sinceMs = this.monotonicMs() - reading.startedMs;
      if (sinceMs < POSTS_FRESH_MS && reading.area === String(area)) return;
      if (sinceMs < POSTS_MIN_GAP_MS) {
        this.timer = setTimeout(() => this.read(), POSTS_MIN_GAP_MS - sinceMs);
        return;
      }
    }
    void this.readNow(area);
  }

  private async readNow(area: Bbox): Promise<void> {
    const { reading } = this;
    reading.isRunning = true;
    reading.startedMs = this.monotonicMs();
    const before = [...this.sent.keys()];
    const [p_w, p_s, p_e, p_n] = sentBox(area);
    const { data, problem } = await this.call("map_posts", { p_w, p_s, p_e, p_n });
    // Another account has one of its own.
    if (reading !== this.reading) return;
    reading.isRunning = false;
    if (problem || !Array.isArray(data)) console.warn("posts: read failed");
    else {
      this.around = this.postsOf(data);
      reading.area = String(area);
      for (const id of before) this.sent.delete(id);
    }
    this.listeners.tell();
    if (!reading.isOwed) return;
    reading.isOwed = false;
    this.read(true);
  }

  private async ask(name: string, args: object): Promise<unknown> {
    const { data, problem } = await this.call(name, args);
    if (problem) throw problem;
    return data;
  }

  private postsOf(rows: unknown): readonly MapPost[] {
    return listOf(rows).flatMap((row) => postFromRow(row, this.opened) ?? []);
  }

  private change(post: MapPost): void {
    this.single.set(post.id, post);
    this.around = this.around.map((one) => (one.id === post.id ? post : one));
    this.listeners.tell();
  }

  private writesChanged(): void {
    const before = this.unsent;
    this.unsent = this.account === null ? [] : unsentPosts(this.parts);
    const gone = before.filter(({ id }) => !this.unsent.some((post) => post.id === id));
    // One that left the outbox stands on the chart until the next answer has it.
    for (const post of gone) if (!this.dropped.has(post.id)) this.sent.set(post.id, { ...post, pending: null });
    if (gone.length > 0) {
      this.read(true);
      void this.own.read();
    }
    if (before.length + this.unsent.length > 0) this.listeners.tell();
  }
}
