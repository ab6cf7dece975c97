// All that this device has not sent yet, or that was refused, in words: whatever nothing else shows, too.
import { type OutboxItem, type OutboxKind, type OutboxState, TAKES_BACK } from "../../../src/account/outboxItem.ts";
import { type MessageKey, t, wordsOf } from "../../../src/i18n/index.ts";
import { outboxFailureWords, postFailureWords } from "../../../src/social/refusalWords.ts";
import type { Release } from "../../../storage/listeners.ts";
import type { Outbox } from "../outbox/outbox.ts";
import type { PhotoStore } from "../photos/photoStore.ts";
import type { PhotoState } from "../photos/queuedPhoto.ts";
import type { LogWrites } from "./logWrites.ts";
import type { MapPosts } from "./mapPosts.ts";

export interface UnsentWrite {
  readonly id: string;
  readonly what: string;
  /** The user's own words, or the names of what it is about. */
  readonly said: string;
  readonly photo?: string;
  readonly isRefused: boolean;
  /** It takes back what others see, and outlives a sign-out. */
  readonly takesBack?: boolean;
  /** How it stands, or why it was refused. */
  readonly why: string;
  readonly sendAgain: () => Promise<unknown>;
  /** Answers whether it was in time. */
  readonly drop: () => Promise<boolean>;
}

export interface UnsentParts {
  readonly outbox: Pick<Outbox, "items" | "state" | "retry" | "remove" | "onChange">;
  readonly photos: Pick<PhotoStore, "waitingFor" | "pendingLogEntries" | "state" | "retry" | "remove" | "onChange">;
  readonly log: Pick<LogWrites, "retry" | "drop">;
  readonly posts: Pick<MapPosts, "discard">;
}

/** What waits elsewhere. */
export interface UnsentSource {
  readonly all: () => readonly UnsentWrite[];
  readonly onChange: (hear: () => void) => Release;
}

type NameOf = (id: string) => string | null | undefined;

/** Nothing for what the user did not write. */
const KINDS: {
  readonly [Kind in OutboxKind]:
    | null
    | readonly [MessageKey, (args: OutboxItem<Kind>["args"], nameOf: NameOf) => readonly (string | null | undefined)[]];
} = {
  place_add: ["account.unsent.place", ({ p_name }) => [p_name]],
  place_edit: ["account.unsent.placeChange", ({ p_id }, nameOf) => [nameOf(p_id)]],
  place_suggest: ["account.unsent.placeSuggestion", ({ p_place }, nameOf) => [nameOf(p_place)]],
  place_remove: ["account.unsent.placeWithdrawal", ({ p_id }, nameOf) => [nameOf(p_id)]],
  list_create: ["account.unsent.list", ({ p_name }) => [p_name]],
  list_item_add: ["account.unsent.listPlace", ({ p_list, p_place }, nameOf) => [nameOf(p_list), nameOf(p_place)]],
  review_put: ["account.unsent.review", ({ p_place, p_body }, nameOf) => [nameOf(p_place), p_body]],
  review_delete: ["account.unsent.reviewDeletion", ({ p_place }, nameOf) => [nameOf(p_place)]],
  set_contributor_since: null,
  log_entry_add: ["posts.compose.what.log", ({ p_title, p_body }) => [p_title, p_body]],
  log_entry_edit: ["account.unsent.logChange", ({ p_title, p_body }) => [p_title, p_body]],
  map_post_add: ["posts.compose.what.post", ({ p_title }) => [p_title]],
  track_link_stop: ["account.unsent.trackLink", () => []],
};

const joined = (words: readonly (string | null | undefined)[]): string => words.filter(Boolean).join(" · ");

export class UnsentWrites {
  private readonly parts: UnsentParts;
  /** Who knows what places and lists are called joins here. */
  readonly names: NameOf[] = [];

  /** Who keeps writes of another kind joins here, before anybody listens. */
  readonly sources: UnsentSource[] = [];

  constructor(parts: UnsentParts) {
    this.parts = parts;
  }

  /** Each once, as the user wrote it: a log entry is one, however many of its photos wait. */
  get all(): readonly UnsentWrite[] {
    const written = this.parts.outbox.items().flatMap((item) => this.ofOutbox(item) ?? []);
    return [...this.sources.flatMap(({ all }) => all()), ...written, ...this.withPhotos(), ...this.photos()];
  }

  onChange(hear: () => void): Release {
    const { outbox, photos } = this.parts;
    const releases = [outbox, photos, ...this.sources].map((source) => source.onChange(hear));
    return () => {
      for (const release of releases) release();
    };
  }

  private readonly nameOf: NameOf = (id) => {
    for (const { id: made, rpc, args } of this.parts.outbox.items()) {
      if (made === id && (rpc === "place_add" || rpc === "list_create")) return args.p_name;
    }
    return this.names.map((nameOf) => nameOf(id)).find(Boolean);
  };

  private ofOutbox(item: OutboxItem): UnsentWrite | null {
    const { outbox } = this.parts;
    const { id, rpc, args } = item;
    const state = outbox.state(id);
    // The table pairs each kind with its own reader, which the compiler can't follow.
    const kind = KINDS[rpc] as readonly [MessageKey, (args: unknown, nameOf: NameOf) => readonly string[]] | null;
    if (!kind || !state) return null;
    const [what, said] = kind;
    return {
      ...{
        id,
        what: wordsOf(what),
        said: joined(said(args, this.nameOf)),
        ...standing(state, refusalWords(state, rpc)),
      },
      ...{ takesBack: TAKES_BACK.has(rpc), sendAgain: () => outbox.retry(id), drop: () => outbox.remove(id) },
    };
  }

  /** Entries and posts that go once their photos have gone. */
  private withPhotos(): readonly UnsentWrite[] {
    const { photos, log, posts } = this.parts;
    const entries = photos.pendingLogEntries.map(({ id, edit, args, photos: [photo], state }) => {
      const entry = { id, isChange: edit !== undefined };
      return {
        ...{ id: edit ?? id, what: t(edit === undefined ? "posts.compose.what.log" : "account.unsent.logChange") },
        ...{ said: joined([args.p_title, args.p_body]), ...standing(state, state.message), ...(photo && { photo }) },
        ...{ sendAgain: () => log.retry(entry), drop: () => log.drop(entry) },
      };
    });
    const withPhoto = photos.waitingFor("map_post").map(({ id: photo, target: { post } }) => ({
      ...{ id: post.id, what: t("posts.compose.what.post"), said: post.args.p_title, photo },
      ...standing(photos.state(photo), photos.state(photo)?.message),
      ...{ sendAgain: () => photos.retry(photo), drop: () => posts.discard(post.id) },
    }));
    return [...entries, ...withPhoto];
  }

  /** Those that belong to what stands already, or goes before them. */
  private photos(): readonly UnsentWrite[] {
    const { photos } = this.parts;
    return (["person", "boat", "ais", "place"] as const).flatMap((kind) =>
      photos.waitingFor(kind).map(({ id, target }) => ({
        ...{ id, photo: id, what: t("posts.photos.photo") },
        ...{ said: joined([target.kind === "place" ? this.nameOf(target.place) : null]) },
        ...standing(photos.state(id), photos.state(id)?.message),
        ...{ sendAgain: () => photos.retry(id), drop: async () => (await photos.remove(id)).ok },
      })),
    );
  }
}

const refusalWords = (state: OutboxState, rpc: OutboxKind): string =>
  rpc === "map_post_add" ? postFailureWords(state) : outboxFailureWords(state, rpc);

function standing(state: Pick<PhotoState, "state"> | null, refusal = ""): Pick<UnsentWrite, "isRefused" | "why"> {
  if (state?.state !== "failed") return { isRefused: false, why: t("places.own.unsent") };
  return { isRefused: true, why: refusal ? t("places.notSentWhy", { why: refusal }) : t("places.notSent") };
}
