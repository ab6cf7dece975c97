// Where a message is written: its field, its photos and videos, and what became of the last try.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { bodyFits, CHAT_MEDIA_MAX_FILES, isVideoFile, parseBody } from "../../../src/watch/chat/chatBody.ts";
import { icon } from "../../elements/icon.ts";
import { shownPhoto } from "../../elements/photos/shownPhoto.ts";
import { pickFiles } from "../../elements/pickFile.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import { View } from "../../elements/view.ts";
import { chatDrafts } from "../../model/chat/chatDrafts.ts";
import { chatFileStore } from "../../model/chat/media/chatFileStore.ts";
import { type FileMessage, fileMessages } from "../../model/chat/media/fileMessages.ts";
import { pickedMedia } from "../../model/chat/media/pickedMedia.ts";
import { extensionOf } from "../../model/chat/media/prepareAttachments.ts";
import type { ThreadHead } from "./threadHead.ts";

const MEDIA = "image/*,video/*";
/** Another account does not find what was begun. */
export const forgetDrafts = (): void => void chatDrafts.forget();

export interface ComposerParts {
  readonly account: () => string | null;
  readonly head: () => ThreadHead;
  /** False: nobody took it. */
  readonly send: (body: string) => boolean;
  /** False: the device can't keep it. */
  readonly sendFiles: (text: string, picks: readonly File[]) => Promise<boolean>;
  /** A message is on its way: its end is shown. */
  readonly sent: () => void;
}

export class ChatComposer {
  private readonly parts: ComposerParts;
  private readonly thread: string;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  readonly status = new StatusLine(() => this.view.draw());
  private picks: readonly File[] = [];
  /** Photos of a kind that this device cannot show: their names stand for them. */
  private readonly unshown = new WeakSet<File>();
  private hasDraft = false;
  /** Messages with files that the device does not keep yet: until then they stay the draft. */
  private keeping = 0;
  private isOpen = true;

  constructor(thread: string, parts: ComposerParts) {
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
    if (!this.hasDraft || this.keeping > 0 || account === null) return;
    const { picks } = this;
    const text = this.field?.value ?? "";
    const isEmpty = text.trim() === "" && picks.length === 0;
    void chatDrafts.keep(this.thread, isEmpty ? null : { account, text, picks });
  }

  close(): void {
    this.keepDraft();
    this.isOpen = false;
    this.view.close();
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
  async lost(body: string, why: string): Promise<void> {
    const { text, files } = parseBody(body);
    this.restore(text, [], why);
    if (files.length === 0) return;
    const blobs = await Promise.all(files.map((file) => chatFileStore.read(file)));
    const read = blobs.flatMap((blob, i) => {
      const name = `${t("messages.attachment")}.${files[i]?.ext}`;
      return blob ? [new File([blob], name, { type: blob.type })] : [];
    });
    this.restore("", read, why);
  }

  /** One whose files are on their way stands here again: it was refused, or its writer thinks better of it. */
  takeBack(message: FileMessage): void {
    void fileMessages.takeBack(message, (files) => {
      if (this.isOpen) this.restore(message.text, files, message.message);
      return this.isOpen;
    });
  }

  /** Not before it has its draft, which comes first. */
  hasRoomFor({ names }: FileMessage): boolean {
    return this.hasDraft && this.picks.length + names.length <= CHAT_MEDIA_MAX_FILES;
  }

  private restore(text: string, files: readonly File[], why: string): void {
    const { picks, note } = pickedMedia(files, this.picks);
    this.picks = picks;
    if (text !== "") this.putBack(text);
    this.keepDraft();
    const words = [why, note].filter((line) => line !== "").join(" ");
    if (words !== "") this.status.fail(words);
    else this.view.draw();
  }

  private template(): unknown {
    const { takesFiles, placeholder } = this.parts.head();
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
                ?disabled=${isFull}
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
        @click=${remove}
      >
        ${icon("cross")}
      </button>
    </span>`;
  }

  private async add(): Promise<void> {
    const files = await pickFiles(MEDIA);
    if (files.length === 0) return;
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

  /** The words leave the field at once: what is typed from now on is another message. */
  private async send(): Promise<void> {
    const { field, picks, status, parts } = this;
    const raw = field?.value ?? "";
    const text = raw.trim();
    const hasFiles = picks.length > 0;
    if (text === "" && !hasFiles) return;
    const why = hasFiles
      ? parts.account() === null && t("messages.signInForFiles")
      : !bodyFits(text) && t("messages.refused.length");
    if (why) {
      status.fail(why);
      return;
    }
    status.clear();
    if (hasFiles) this.keepDraft();
    this.keeping += 1;
    this.picks = [];
    if (field) field.value = "";
    this.grow();
    const isTaken = hasFiles ? await parts.sendFiles(text, picks) : parts.send(text);
    this.keeping -= 1;
    if (!this.isOpen && !isTaken) return;
    if (isTaken) this.keepDraft();
    else this.restore(raw, picks, hasFiles ? t("messages.noStorage") : t("messages.notSent"));
    this.view.draw();
    if (isTaken) parts.sent();
  }
}
