// Messages with photos and films on their way: kept on the device, sent in the background, and handed to the core once all
// of their files are at the server.
import { isFinalRefusal } from "../../../../src/account/refusals.ts";
import { errorMessage } from "../../../../src/errorMessage.ts";
import { t } from "../../../../src/i18n/index.ts";
import { isRecord } from "../../../../src/json.ts";
import { isFiniteNumber } from "../../../../src/numbers.ts";
import { bodyWithFiles, type ChatFile } from "../../../../src/watch/chat/chatBody.ts";
import type { ChatCommand } from "../../../../src/watch/chat/chatCommand.ts";
import { openKvStore, STRICT_DURABILITY } from "../../../../storage/database.ts";
import { Listeners, type Release } from "../../../../storage/listeners.ts";
import type { BackendError } from "../../../backend/backendError.ts";
import { aloneAs } from "../../../run/oneTab.ts";
import { timeId } from "../../../run/timeId.ts";
import { accountStore } from "../../account/accountStore.ts";
import { type QueuedUpload, type UploadOutcome, UploadQueue, type UploadQueueHost } from "../../photos/uploadQueue.ts";
import { type ChatFileStore, chatFileStore, filePaths } from "./chatFileStore.ts";
import { prepareAttachments } from "./prepareAttachments.ts";

/**
 * Each message has two entries under one id: the small record with this prefix, which the queue
 * reads and rewrites, and its files under the other.
 */
const MESSAGE = "message:";
const FILES = "files:";

/** Its files lie apart: they are large, and how far it came is written after each part. */
export interface FileMessage extends QueuedUpload {
  readonly thread: string;
  readonly text: string;
  /** The names of its files. */
  readonly names: readonly string[];
  /** Null until the files are made ready. */
  readonly refs: readonly ChatFile[] | null;
  /** Parts that the server has. */
  readonly sent: number;
}

export interface FileMessageParts extends UploadQueueHost {
  readonly files: Pick<ChatFileStore, "upload">;
  readonly prepare: typeof prepareAttachments;
}

/** Hands the message to the core. False: none takes it now. */
export type GiveMessage = (
  command: Extract<ChatCommand, { type: "chat.send" }> & { readonly id: string },
) => Promise<boolean>;

/**
 * `add` keeps a message and wakes the queue, which calls `send` for it; that uploads the parts one
 * after another, saves the count after each, and at last calls `give`. The outcome returned tells
 * the queue whether to finish, try again, show a refusal or forget the message. Listeners hear of
 * changes in the queue and in the progress.
 */
export class FileMessages {
  private readonly parts: FileMessageParts;
  private readonly listeners = new Listeners<void>();
  private readonly queue: UploadQueue<FileMessage>;
  /**
   * Until `serve` is called nobody takes messages: false becomes a retry, so the files may go up
   * early while the message itself stays kept.
   */
  private give: GiveMessage = async () => false;
  /** Bytes that are at the server, of the one that is being sent. */
  private passed: { readonly id: string; readonly bytes: number } | null = null;
  /**
   * Ids of messages that are being taken back. `waiting` hides them, and `sendFiles` treats them
   * as gone although the queue still holds them.
   */
  private readonly taking = new Set<string>();

  constructor(parts: FileMessageParts) {
    this.parts = parts;
    const { kv } = parts;
    this.queue = new UploadQueue<FileMessage>({
      ...{ ...parts, prefix: MESSAGE, parse: parseFileMessage },
      readyNow: async () => (message) => message,
      send: (message, save, signal) => this.send(message, save, signal),
      dropped: (ids) => kv.delete(...ids.map((id) => FILES + id)),
      changed: () => this.listeners.tell(),
    });
  }

  /** Who brings a message to the core. */
  serve(give: GiveMessage): void {
    // Set before the queue is woken, so that this run already hands over to the new receiver.
    this.give = give;
    void this.queue.send();
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  /** False: the device can't keep it. */
  async add(thread: string, text: string, picks: readonly File[]): Promise<boolean> {
    const account = await this.queue.openAccount();
    if (account === null) return false;
    const id = timeId();
    const names = picks.map(({ name }) => name);
    const message: FileMessage = {
      ...{ id, account, thread, text, names, refs: null, sent: 0 },
      ...{ state: "queued", message: "", waiting: false },
    };
    // The files go first: a page that ends between the two writes leaves no message whose files
    // are absent. If either write fails, the id is dropped, so that no half of it stays.
    const isKept = (await this.parts.kv.put(FILES + id, picks)) && (await this.queue.save(message));
    if (isKept) void this.queue.send();
    else await this.queue.drop([id]);
    return isKept;
  }

  /** Oldest first; those of the thread, or all. */
  waiting(thread?: string): readonly FileMessage[] {
    // Copied out of the queue's map, so callers may drop messages while they go through the
    // result. The order comes from comparing ids as strings, hence it rests on `timeId` giving ids
    // that sort by time.
    const all = [...this.queue.items.values()].filter((message) => !this.taking.has(message.id));
    return all
      .filter((message) => thread === undefined || message.thread === thread)
      .sort((a, b) => (a.id < b.id ? -1 : 1));
  }

  /** Null: it waits, for the connection or for those before it. */
  progress(message: FileMessage): { readonly bytes: number; readonly ofBytes: number } | null {
    if (this.passed?.id !== message.id) return null;
    return { bytes: this.passed.bytes, ofBytes: bytesOf(message.refs ?? []) };
  }

  /**
   * A failed read gives an empty list instead of an error; `sendFiles` then finds fewer files than
   * refs and refuses the message.
   */
  async files({ id }: Pick<FileMessage, "id">): Promise<readonly File[]> {
    const files = await this.parts.kv.get(FILES + id).catch(() => null);
    return Array.isArray(files) ? files.filter((file) => file instanceof File) : [];
  }

  /** One that was refused. */
  async sendAgain({ id }: Pick<FileMessage, "id">): Promise<void> {
    // `refs` and `sent` are carried over, so a message refused at its third part goes on with the
    // third and does not send the first two again.
    const message = this.queue.items.get(id);
    if (message && (await this.queue.save({ ...message, state: "queued", message: "" }))) void this.queue.send();
  }

  /** It does not go, if somebody takes its files. */
  async takeBack(message: FileMessage, take: (files: readonly File[]) => boolean): Promise<void> {
    // The id is marked before the first await. That stops a second call from offering the same
    // files twice, and a send under way sees the mark at its next check. When `take` returns false
    // the message is not dropped, and it shows again once the mark is removed.
    if (this.taking.has(message.id)) return;
    this.taking.add(message.id);
    if (take(await this.files(message))) await this.queue.drop([message.id]);
    this.taking.delete(message.id);
    this.listeners.tell();
  }

  /** There is a connection again. */
  backOnline(): void {
    this.queue.backOnline();
  }

  private async send(
    message: FileMessage,
    save: (step: FileMessage) => Promise<boolean>,
    signal: AbortSignal,
  ): Promise<UploadOutcome> {
    this.pass(message.id, 0);
    try {
      return await this.sendFiles(message, save, signal);
    } catch (error) {
      // An abort says nothing against the message, so it is tried again. Any other error becomes a
      // refusal that the sender can read, and is not repeated endlessly.
      if (signal.aborted) return { kind: "retry" };
      console.warn("files of a message:", error);
      return { kind: "refused", message: t("messages.notSentWhy", { why: errorMessage(error) }) };
    } finally {
      this.passed = null;
    }
  }

  private async sendFiles(
    message: FileMessage,
    save: (step: FileMessage) => Promise<boolean>,
    signal: AbortSignal,
  ): Promise<UploadOutcome> {
    const { id, account, thread, text } = message;
    // Asked again after awaits, because a message can be taken back or dropped while a part is on
    // its way.
    const isGone = () => this.taking.has(id) || !this.queue.items.has(id);
    let files = await this.files(message);
    let { refs, sent } = message;
    // Done once for a message. The prepared files replace the picked ones before `refs` is saved:
    // if the page ends in between, `refs` is still null and the next run prepares again. The other
    // order could pair new refs with the old files.
    if (refs === null) {
      const ready = await this.parts.prepare(account, files);
      if (typeof ready === "string") return { kind: "refused", message: ready };
      if (isGone()) return { kind: "gone" };
      if (!(await this.parts.kv.put(FILES + id, ready.files))) {
        return { kind: "refused", message: t("messages.noStorage") };
      }
      ({ files, refs } = ready);
      await save({ ...message, refs });
    }
    // Tested before the first upload, so a text that is too long costs no traffic.
    const body = bodyWithFiles(text, refs);
    if (body === null) return { kind: "refused", message: t("messages.tooLong") };
    if (files.length < refs.length) return { kind: "refused", message: t("messages.notSentUpload") };
    // One flat list over all files, which `sent` counts into. With a first file of 3 parts and a
    // second of 1 there are 4 pieces, and a `sent` of 3 goes on with the second file. The check
    // above makes sure that `files[i]` exists.
    const pieces = refs.flatMap((ref, i) => filePaths(ref).map((_, part) => ({ ref, part, file: files[i] as File })));
    let bytes = 0;
    for (const [at, { ref, part, file }] of pieces.entries()) {
      const before = bytes;
      bytes += Math.ceil(ref.size / (ref.parts ?? 1));
      // Skipped parts have already been added to `bytes`, so the progress shown goes on from there
      // and not from zero.
      if (at < sent) continue;
      this.pass(id, before);
      const told = (passed: number) => this.pass(id, before + passed);
      const problem = await this.parts.files.upload(ref, part, file, { signal, sent: told });
      // Comes before the look at `problem`: a message that was taken back must not return as
      // refused or be tried again.
      if (isGone()) return { kind: "gone" };
      if (problem) return isFinal(problem) ? { kind: "refused", message: uploadWords(problem) } : { kind: "retry" };
      sent = at + 1;
      // Written only after the part has arrived. If the page ends before this, the part is sent
      // once more, and the file store counts one that is already there as sent.
      await save({ ...message, refs, sent });
    }
    // Also needed when the loop skipped every part, since then none of its checks ran. After this
    // the message is handed over and can't be held back here.
    if (isGone()) return { kind: "gone" };
    return { kind: (await this.give({ type: "chat.send", thread, body, id })) ? "done" : "retry" };
  }

  private pass(id: string, bytes: number): void {
    this.passed = { id, bytes };
    this.listeners.tell();
  }
}

const bytesOf = (refs: readonly ChatFile[]): number => refs.reduce((sum, { size }) => sum + size, 0);

/**
 * 413 means that the server finds the part too large, and sending the same bytes again would not
 * change that. Problems that are not final lead to a retry.
 */
const isFinal = (problem: BackendError): boolean => problem.status === 413 || isFinalRefusal(problem);

function uploadWords(problem: BackendError): string {
  if (problem.status === 413) return t("messages.uploadTooLarge");
  if (problem.status === 403) return t("messages.uploadRefused");
  // A problem without words shows its status number, so the reason is not left blank.
  return t("messages.uploadFailed", { why: problem.message || String(problem.status) });
}

/** As this page wrote it. */
function parseFileMessage(value: unknown): FileMessage | null {
  // An entry that lacks one of the four strings or a finite `sent` gives null. The cast covers the
  // remaining fields untested, so whoever changes their shape must think of entries that an
  // earlier page left on the device.
  const isMessage =
    isRecord(value) &&
    [value.id, value.account, value.thread, value.text].every((field) => typeof field === "string") &&
    isFiniteNumber(value.sent);
  return isMessage ? (value as unknown as FileMessage) : null;
}

/**
 * Strict durability makes the database report a write only once it is flushed to disk, which `add`
 * relies on when it says that a message is kept. Where the browser has no `BroadcastChannel` the
 * queue gets null.
 */
export const fileMessages = new FileMessages({
  ...{ account: accountStore, files: chatFileStore, prepare: prepareAttachments },
  kv: openKvStore("quillomarn-chat-sending", globalThis.indexedDB, STRICT_DURABILITY.durability),
  online: () => navigator.onLine,
  alone: aloneAs("quillomarn-chat-sending"),
  channel: typeof BroadcastChannel === "undefined" ? null : new BroadcastChannel("quillomarn-chat-sending"),
});
