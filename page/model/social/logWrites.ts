// What the account writes in its log, until the backend has it: an entry goes with the last of its photos.
import type { OutboxItem, OutboxState } from "../../../src/account/outboxItem.ts";
import { logEntryArgs, type UnsentLogEntry, type WrittenEntry } from "../../../src/social/logbookEntry.ts";
import { outboxFailureWords } from "../../../src/social/refusalWords.ts";
import { SOCIAL_LIMITS } from "../../../src/social/sharingRules.ts";
import type { Release } from "../../../storage/listeners.ts";
import { timeId } from "../../run/timeId.ts";
import { type Outbox, outbox } from "../outbox/outbox.ts";
import type { EncodedPhoto } from "../photos/photoEncoder.ts";
import { type PhotoStore, photoStore } from "../photos/photoStore.ts";
import type { WaitingLogEntry } from "../photos/queuedPhoto.ts";

export interface NewLogPhoto {
  readonly id: string;
  readonly enc: EncodedPhoto;
}

export interface LogWritesParts {
  readonly outbox: Pick<Outbox, "add" | "items" | "state" | "retry" | "remove" | "onChange">;
  readonly photos: Pick<
    PhotoStore,
    "queueLogEntry" | "pendingLogEntries" | "dropLogEntry" | "retry" | "state" | "onChange"
  >;
}

/** Which entry, and whether it is the change of one that stands already. */
type LogWriteName = Pick<UnsentLogEntry, "id" | "isChange">;
type LogItem = OutboxItem<"log_entry_add"> | OutboxItem<"log_entry_edit">;

/**
 * Writes take one of two ways: with new photos through the photo store, without them straight into
 * the outbox. Reading, retrying and dropping therefore look into both, the photo store first.
 */
export class LogWrites {
  private readonly parts: LogWritesParts;

  constructor(parts: LogWritesParts) {
    this.parts = parts;
  }

  /** Answers its id once the device keeps it; fails with the words to show. */
  async post(written: WrittenEntry, picked: readonly NewLogPhoto[]): Promise<string> {
    const { outbox: writes, photos: store } = this.parts;
    // Without photos this is also the id of the outbox item, which is how `itemsOf` and `ofItem`
    // find the entry again.
    const [id, args] = [timeId(), logEntryArgs(written)];
    // Photos beyond the limit are left out without an error.
    const photos = picked.slice(0, SOCIAL_LIMITS.logPhotos);
    if (photos.length === 0) await writes.add("log_entry_add", { ...args, p_photos: [] }, id);
    else await store.queueLogEntry({ id, args, photos: photos.map((photo) => photo.id) }, photos);
    return id;
  }

  async edit(
    id: string,
    written: WrittenEntry,
    kept: readonly string[],
    picked: readonly NewLogPhoto[],
  ): Promise<void> {
    const { outbox: writes, photos: store } = this.parts;
    // The change gets an id of its own, so several changes of one entry can wait side by side.
    const [edit, args] = [timeId(), logEntryArgs(written)];
    // Photos that stay use up the limit first: if it were 4 and 3 were kept, one new photo would
    // fit. Without `Math.max` a negative end would count from the back, and `slice(0, -1)` would
    // let all but the last through.
    const added = picked.slice(0, Math.max(0, SOCIAL_LIMITS.logPhotos - kept.length));
    const photos = [...kept, ...added.map((photo) => photo.id)];
    // A change that only rewords or takes photos away has nothing to upload and need not pass
    // through the photo store.
    if (added.length === 0) await writes.add("log_entry_edit", { ...args, p_id: id, p_photos: photos }, edit);
    else await store.queueLogEntry({ id, args, photos, edit }, added);
  }

  /** New entries that the backend does not have, the oldest first. */
  get unsent(): readonly UnsentLogEntry[] {
    const { outbox: writes, photos } = this.parts;
    const withPhotos = photos.pendingLogEntries.filter(({ edit }) => edit === undefined).map(ofPhotos);
    // An entry found in both places is listed once, as the photo store has it.
    const known = new Set(withPhotos.map(({ id }) => id));
    return [
      ...withPhotos,
      ...writes.items("log_entry_add").flatMap((item) => (known.has(item.id) ? [] : this.ofItem(item))),
    ];
  }

  /** The change of an entry that the backend does not have; its `id` is the entry's. */
  changeOf(entry: string): UnsentLogEntry | null {
    const { outbox: writes, photos } = this.parts;
    const waiting = photos.pendingLogEntries.find(({ id, edit }) => id === entry && edit !== undefined);
    if (waiting) return ofPhotos(waiting);
    // Of several queued changes the last in the outbox's order is shown.
    const item = writes.items("log_entry_edit").findLast(({ args }) => args.p_id === entry);
    return item ? (this.ofItem(item)[0] ?? null) : null;
  }

  /** Sends a refused one again. */
  async retry({ id, isChange }: LogWriteName): Promise<void> {
    const { outbox: writes, photos } = this.parts;
    const waiting = this.waitingPhotos(id, isChange);
    if (waiting) {
      // Photos in any other state are left alone.
      for (const photo of waiting.photos) if (photos.state(photo)?.state === "failed") await photos.retry(photo);
      return;
    }
    for (const item of this.itemsOf(id, isChange)) await writes.retry(item);
  }

  /** Answers whether it was in time. */
  async drop({ id, isChange }: LogWriteName): Promise<boolean> {
    const waiting = this.waitingPhotos(id, isChange);
    if (waiting) {
      await this.parts.photos.dropLogEntry(waiting);
      return true;
    }
    const dropped = await Promise.all(this.itemsOf(id, isChange).map((item) => this.parts.outbox.remove(item)));
    // `every` is true for an empty list, so the length is checked too. With two changes queued and
    // one no longer removable, the answers are true and false, and the whole counts as too late.
    return dropped.length > 0 && dropped.every(Boolean);
  }

  onChange(hear: () => void): Release {
    const releases = [this.parts.outbox.onChange(hear), this.parts.photos.onChange(hear)];
    return () => {
      for (const release of releases) release();
    };
  }

  private waitingPhotos(entry: string, isChange: boolean): WaitingLogEntry | undefined {
    return this.parts.photos.pendingLogEntries.find(
      ({ id, edit }) => id === entry && (edit !== undefined) === isChange,
    );
  }

  private itemsOf(entry: string, isChange: boolean): readonly string[] {
    // A new entry shares its id with its outbox item, so no search is needed. The id is given even
    // if the outbox does not hold it.
    if (!isChange) return [entry];
    const changes = this.parts.outbox.items("log_entry_edit").filter(({ args }) => args.p_id === entry);
    return changes.map(({ id }) => id);
  }

  /**
   * Gives a list of none or one, which suits `flatMap`; none when the outbox has no state for the
   * item.
   */
  private ofItem({ id, rpc, args }: LogItem): UnsentLogEntry[] {
    const state = this.parts.outbox.state(id);
    if (!state) return [];
    const { p_photos: photoIds, ...words } = args;
    const isChange = rpc === "log_entry_edit";
    // The item id of a change is the change's own; the entry it belongs to stands in `p_id`.
    const entry = isChange ? (args as OutboxItem<"log_entry_edit">["args"]).p_id : id;
    return [{ id: entry, isChange, args: words, photoIds, state: state.state, message: messageOf(state, rpc) }];
  }
}

const messageOf = (state: OutboxState, rpc: LogItem["rpc"]): string =>
  state.state === "failed" ? outboxFailureWords(state, rpc) : "";

const ofPhotos = ({ id, args, photos, edit, state }: WaitingLogEntry): UnsentLogEntry => ({
  ...{ id, args, ...state, photoIds: photos, isChange: edit !== undefined },
});

export const logWrites = new LogWrites({ outbox, photos: photoStore });
