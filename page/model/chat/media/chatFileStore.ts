// The photos and videos of messages: sent in parts, and fetched when they are looked at.
import { t } from "../../../../src/i18n/index.ts";
import { keepRecent } from "../../../../src/keepRecent.ts";
import { type ChatFile, chatFileType } from "../../../../src/watch/chat/chatBody.ts";
import { Listeners, type Release } from "../../../../storage/listeners.ts";
import { labelledCall } from "../../../backend/backendCall.ts";
import { type BackendClient, backendClient } from "../../../backend/backendClient.ts";
import type { BackendError } from "../../../backend/backendError.ts";
import { nativeFetch } from "../../../backend/nativeFetch.ts";
import { runWithDeadline } from "../../../backend/pageRequests.ts";

const BUCKET = "chat";
/** The backend takes no larger piece. */
const PART_BYTES = 8 * 1024 * 1024;
/** A server that stalls is given up while somebody still waits for it; a slow connection is given the time that it needs. */
const passMs = (bytes: number): number => Math.min(600_000, 60_000 + bytes / SLOW_BYTES_PER_MS);
const SLOW_BYTES_PER_MS = 4;
const SIGNED_S = 3600;
/** Larger ones are not opened here: they would take the memory of the watch. */
export const OPEN_MAX_BYTES = 200 * 1024 * 1024;
const KEPT = 100;

export const partCount = (size: number): number => Math.max(1, Math.ceil(size / PART_BYTES));

/** Where its parts lie. */
export function filePaths({ uploader, id, ext, parts = 1 }: ChatFile): readonly string[] {
  const path = `${uploader}/${id}`;
  return parts === 1 ? [`${path}.${ext}`] : Array.from({ length: parts }, (_, part) => `${path}.${part}.${ext}`);
}

/** "large": it is not opened here. */
export type OpenedFile = Blob | "loading" | "failed" | "large";

export interface ChatFileParts {
  readonly client: Pick<BackendClient, "upload" | "signedUrls">;
  readonly fetch: (url: string, signal: AbortSignal) => Promise<Response>;
}

export class ChatFileStore {
  private readonly parts: ChatFileParts;
  private readonly listeners = new Listeners<void>();
  private readonly opened = new Map<string, OpenedFile>();

  constructor(parts: ChatFileParts) {
    this.parts = parts;
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  /** Answers why not, in words. What is there already counts as sent. */
  async upload(refs: readonly ChatFile[], files: readonly File[]): Promise<string | null> {
    for (const [i, ref] of refs.entries()) {
      const file = files[i];
      if (!file) continue;
      for (const [part, path] of filePaths(ref).entries()) {
        const bytes = file.slice(part * PART_BYTES, (part + 1) * PART_BYTES, chatFileType(ref.ext) ?? "");
        const { problem } = await labelledCall(
          "message file",
          (signal) => this.parts.client.upload(BUCKET, path, bytes, signal),
          { deadlineMs: passMs(bytes.size) },
        );
        if (problem && problem.status !== 409) return uploadWords(problem);
      }
      // Whoever sent it need not fetch it.
      this.keep(ref.id, file);
    }
    return null;
  }

  /** The first question fetches it; the listeners hear of it. */
  open(file: ChatFile): OpenedFile {
    const known = this.opened.get(file.id);
    if (known !== undefined) return known;
    if (file.size > OPEN_MAX_BYTES) return "large";
    this.opened.set(file.id, "loading");
    void this.fetch(file).then(
      (blob) => this.keep(file.id, blob),
      (error) => {
        console.warn("message file:", error);
        this.keep(file.id, "failed");
      },
    );
    return "loading";
  }

  retry({ id }: ChatFile): void {
    this.opened.delete(id);
    this.changed();
  }

  /** What shows files draws again. */
  changed(): void {
    this.listeners.tell();
  }

  forget(): void {
    this.opened.clear();
  }

  private keep(id: string, file: OpenedFile): void {
    keepRecent(this.opened, id, file, KEPT);
    this.changed();
  }

  private async fetch(file: ChatFile): Promise<Blob> {
    const paths = filePaths(file);
    const { urls, error } = await this.parts.client.signedUrls(BUCKET, paths, SIGNED_S);
    if (error) throw error;
    const deadlineMs = passMs(Math.min(file.size, PART_BYTES));
    const pieces: Blob[] = [];
    for (const path of paths) {
      const url = urls.get(path);
      if (url === undefined) throw new Error("No such file");
      pieces.push(await runWithDeadline(deadlineMs, null, (signal) => this.piece(url, signal)));
    }
    return new Blob(pieces, { type: chatFileType(file.ext) ?? "" });
  }

  private async piece(url: string, signal: AbortSignal): Promise<Blob> {
    const answer = await this.parts.fetch(url, signal);
    const size = Number(answer.headers.get("content-length") ?? 0);
    if (!answer.ok || size > PART_BYTES) throw new Error("No such file");
    return new Blob([await answer.arrayBuffer()]);
  }
}

function uploadWords(problem: BackendError): string {
  if (problem.isTransport) return t("messages.uploadOffline");
  if (problem.status === 413) return t("messages.uploadTooLarge");
  if (problem.status === 401 || problem.status === 403) return t("messages.uploadRefused");
  return t("messages.uploadFailed", { why: problem.message || String(problem.status) });
}

export const chatFileStore = new ChatFileStore({
  client: backendClient,
  fetch: (url, signal) => nativeFetch(url, { signal }, { binary: true }),
});
