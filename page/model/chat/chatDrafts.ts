// Messages that were begun and not sent. They wait in their conversation, also for a page that starts anew: phones end
// those that nobody looks at.
import { isRecord } from "../../../src/json.ts";
import { type KvStore, openKvStore } from "../../../storage/database.ts";

export interface ChatDraft {
  readonly account: string;
  readonly text: string;
  readonly picks: readonly File[];
}

/** A long film would take the room of the chart. */
const PICKS_MAX_BYTES = 64 * 1024 * 1024;

export class ChatDrafts {
  private readonly store: KvStore;
  private reading: Promise<Map<string, ChatDraft>> | undefined;

  constructor(store: KvStore) {
    this.store = store;
  }

  async get(thread: string, account: string | null): Promise<ChatDraft | undefined> {
    const draft = (await this.read()).get(thread);
    return draft?.account === account ? draft : undefined;
  }

  /** Null: there is none any more. */
  async keep(thread: string, draft: ChatDraft | null): Promise<void> {
    const drafts = await this.read();
    if (draft === null) {
      if (drafts.delete(thread)) await this.store.delete(thread);
      return;
    }
    const before = drafts.get(thread);
    drafts.set(thread, draft);
    if (before?.text === draft.text && before.picks === draft.picks) return;
    const size = draft.picks.reduce((sum, file) => sum + file.size, 0);
    await this.store.put(thread, size > PICKS_MAX_BYTES ? { ...draft, picks: [] } : draft);
  }

  async forget(): Promise<void> {
    const threads = [...(await this.read()).keys()];
    for (const thread of threads) await this.keep(thread, null);
  }

  private read(): Promise<Map<string, ChatDraft>> {
    this.reading ??= this.store.entries().then(
      (entries) => new Map(entries.filter(isDraft)),
      () => new Map<string, ChatDraft>(),
    );
    return this.reading;
  }
}

const isDraft = (entry: [thread: string, value: unknown]): entry is [string, ChatDraft] =>
  isRecord(entry[1]) && typeof entry[1].text === "string" && Array.isArray(entry[1].picks);

export const chatDrafts = new ChatDrafts(openKvStore("quillomarn-chat-drafts", globalThis.indexedDB));
