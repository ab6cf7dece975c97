// Where a message is written: its field, its photos and videos, and what became of the last try.
import { html, nothing } from "lit-html";
import { errorMessage } from "../../../src/errorMessage.ts";
import { t } from "../../../src/i18n/index.ts";
import {
  bodyFits,
  bodyWithFiles,
  CHAT_MEDIA_MAX_FILES,
  isVideoFile,
  parseBody,
} from "../../../src/watch/chat/chatBody.ts";
import { icon } from "../../elements/icon.ts";
import { shownPhoto } from "../../elements/photos/shownPhoto.ts";
import { pickFiles } from "../../elements/pickFile.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import { View } from "../../elements/view.ts";
import { chatDrafts } from "../../model/chat/chatDrafts.ts";
import { chatFileStore } from "../../model/chat/media/chatFileStore.ts";
import { pickedMedia } from "../../model/chat/media/pickedMedia.ts";
import { type ChatAttempt, extensionOf, prepareAttachments } from "../../model/chat/media/prepareAttachments.ts";
import type { ThreadHead } from "./threadHead.ts";

const MEDIA = "image/*,video/*";
/** Those that still sent photos when their conversation was left. Whoever comes back sees what became of them. */
const left = new Map<string, ChatComposer>();

/** Another account does not find what was begun. */
export function forgetDrafts(): void {
  left.clear();
  void chatDrafts.forget();
}

export interface ComposerParts {
  readonly account: () => string | null;
  readonly head: () => ThreadHead;
  /** False: nobody took it. */
  readonly send: (body: string) => boolean;
  /** A message is on its way: its end is shown. */
  readonly sent: () => void;
}

interface SentDraft {
  readonly body: string;
  readonly text: string;
  readonly picks: readonly File[];
  readonly attempt: ChatAttempt | null;
}

export class ChatComposer {
  private parts: ComposerParts;
  private readonly thread: string;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  readonly status = new StatusLine(() => this.view.draw());
  private picks: readonly File[] = [];
  /** Photos of a kind that this device cannot show: their names stand for them. */
  private readonly unshown = new WeakSet<File>();
  private attempt: ChatAttempt | null = null;
  /** The last message, until it is known that it was kept. */
  private last: SentDraft | null = null;
  private hasDraft = false;

  /** The one that was left while it sent, or a new one. */
  static of(thread: string, parts: ComposerParts): ChatComposer {
    const composer = left.get(thread) ?? new ChatComposer(thread, parts);
    left.delete(thread);
    composer.parts = parts;
    return composer;
  }

  private constructor(thread: string, parts: ComposerParts) {
    this.thread = thread;
    this.parts = parts;
    this.root.className = "qm-composer";
    this.view.drawNow();
  }

  /** Once it stands in the page, where its words can be measured. */
  async restoreDraft(): Promise<void> {
    if (this.hasDraft) return;
    const draft = await chatDrafts.get(this.thread, this.parts.account());
    this.hasDraft = true;
    if (!draft) return;
    this.picks = [...draft.picks, ...this.picks].slice(0, CHAT_MEDIA_MAX_FILES);
    if (draft.text !== "") this.putBack(draft.text);
    this.view.draw();
  }

  /** The device may end the page at any moment. */
  keepDraft(): void {
    const account = this.parts.account();
    if (!this.hasDraft || account === null) return;
    const { picks } = this;
    const text = this.field?.value ?? "";
    const isEmpty = text.trim() === "" && picks.length === 0;
    void chatDrafts.keep(this.thread, isEmpty ? null : { account, text, picks });
  }

  close(): void {
    this.keepDraft();
    if (this.status.busy) left.set(this.thread, this);
    else this.view.close();
  }

  draw(): void {
    this.view.draw();
  }

  private get field(): HTMLTextAreaElement | null {
    return this.root.querySelector("textarea");
  }

  /** Gives words back that were not taken; what was typed since stays. */
  putBack(text: string): void {
    const { field } = this;
    if (!field) return;
    field.value = field.value === "" ? text : `${text}\n${field.value}`;
    this.grow();
  }

  get isEmpty(): boolean {
    return this.field?.value === "";
  }

  /** A message was lost on its way, or not kept. */
  lost(body: string, why: string): void {
    const last = this.last?.body === body ? this.last : null;
    const text = last ? last.text : parseBody(body).text;
    if (text !== "") this.putBack(text);
    if (last) {
      this.last = null;
      this.picks = [...last.picks, ...this.picks].slice(0, CHAT_MEDIA_MAX_FILES);
      this.attempt = last.attempt;
    }
    this.status.fail(why);
  }

  private template(): unknown {
    const { takesFiles, placeholder } = this.parts.head();
    const { busy } = this.status;
    const isFull = this.picks.length >= CHAT_MEDIA_MAX_FILES;
    const keys = (event: KeyboardEvent) => {
      if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
      event.preventDefault();
      void this.send();
    };
    return html`
      ${this.status.line()}
      ${this.picks.length > 0 ? html`<div class="qm-chat-files">${this.picks.map((file) => this.pick(file))}</div>` : nothing}
      <div class="qm-composer-row">
        ${
          takesFiles
            ? html`<button
                type="button"
                class="qm-button icon"
                title=${t("messages.addMedia")}
                aria-label=${t("messages.addMedia")}
                ?disabled=${busy || isFull}
                @click=${() => this.add()}
              >
                ${icon("camera")}
              </button>`
            : nothing
        }
        <textarea
          class="qm-input"
          rows="1"
          aria-label=${t("messages.field")}
          placeholder=${placeholder}
          @input=${() => this.grow()}
          @keydown=${keys}
        ></textarea>
        <button
          type="button"
          class="qm-button primary icon"
          title=${t("messages.send")}
          aria-label=${t("messages.send")}
          ?disabled=${busy}
          @pointerdown=${(event: Event) => event.preventDefault()}
          @click=${() => this.send()}
        >
          ${icon("send")}
        </button>
      </div>
    `;
  }

  private pick(file: File): unknown {
    const name = file.name || t("messages.attachment");
    const words = t("messages.remove", { name });
    const remove = () => {
      this.picks = this.picks.filter((one) => one !== file);
      this.keepDraft();
      this.status.clear();
    };
    const cannotShow = () => {
      this.unshown.add(file);
      this.view.draw();
    };
    const picture = () =>
      this.unshown.has(file) ? name : html`<img alt="" @error=${cannotShow} ${shownPhoto(file, "t")} />`;
    return html`<span class="qm-chat-file">
      ${isVideoFile({ ext: extensionOf(file) }) ? icon("play") : picture()}
      <button
        type="button"
        class="qm-photo-remove"
        title=${words}
        aria-label=${words}
        ?disabled=${this.status.busy}
        @click=${remove}
      >
        ${icon("cross")}
      </button>
    </span>`;
  }

  private async add(): Promise<void> {
    const files = await pickFiles(MEDIA);
    if (files.length === 0 || this.status.busy) return;
    this.status.clear();
    const { picks, note } = pickedMedia(this.picks, files);
    this.picks = picks;
    this.keepDraft();
    if (note === "") this.view.draw();
    else this.status.fail(note);
  }

  /** The field is as high as its words, also where the browser does not see to it. */
  private grow(): void {
    const { field } = this;
    if (!field || CSS.supports("field-sizing: content")) return;
    field.style.height = "auto";
    field.style.height = `${field.scrollHeight + 2}px`;
  }

  private async send(): Promise<void> {
    const { field, picks, status } = this;
    const raw = field?.value ?? "";
    const text = raw.trim();
    if (status.busy || (text === "" && picks.length === 0)) return;
    if (picks.length === 0 && !bodyFits(text)) {
      status.fail(t("messages.refused.length"));
      return;
    }
    status.clear();
    if (picks.length > 0) this.keepDraft();
    const body = picks.length > 0 ? await this.withFiles(text) : text;
    if (body === null) return;
    if (!this.parts.send(body)) {
      status.fail(t("messages.notSent"));
      return;
    }
    this.last = { body, text: raw, picks, attempt: this.attempt };
    this.attempt = null;
    this.picks = [];
    if (field && field.value === raw) field.value = "";
    this.keepDraft();
    this.grow();
    this.view.draw();
    this.parts.sent();
  }

  /** Null: it was not sent, and the line says why. */
  private async withFiles(text: string): Promise<string | null> {
    const { status, parts, picks, thread } = this;
    const account = parts.account();
    if (account === null) {
      status.fail(t("messages.signInForFiles"));
      return null;
    }
    status.busy = true;
    status.say(t("messages.sending"));
    const result = await this.sendFiles(thread, account, text, picks).catch((error) => {
      console.warn("files of a message:", error);
      const why = error instanceof Error ? errorMessage(error) : "";
      return { problem: why ? t("messages.notSentWhy", { why }) : t("messages.notSentUpload") };
    });
    status.busy = false;
    if (typeof result === "string") {
      status.clear();
      return result;
    }
    status.fail(result.problem);
    return null;
  }

  private async sendFiles(
    thread: string,
    account: string,
    text: string,
    picks: readonly File[],
  ): Promise<string | { readonly problem: string }> {
    const attempt = await prepareAttachments(thread, account, picks, this.attempt);
    if (typeof attempt === "string") return { problem: attempt };
    this.attempt = attempt;
    const body = bodyWithFiles(text, attempt.refs);
    if (body === null) return { problem: t("messages.tooLong") };
    const problem = await chatFileStore.upload(attempt.refs, attempt.files);
    return problem === null ? body : { problem };
  }
}
