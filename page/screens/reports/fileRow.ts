// The photos and videos that go with a report or an answer.
import { html } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import { icon } from "../../elements/icon.ts";
import { pickFile } from "../../elements/pickFile.ts";
import { fileRefusal } from "../../model/reports/reportMedia.ts";

/**
 * With six files held the button that adds is disabled, until one is removed.
 */
const FILES_MAX = 6;
const MEDIA = "image/*,video/*";

/**
 * Holds the chosen files and the words of the last refusal. The owner draws `template` inside its
 * own view, redraws when `changed` is called, and reads `files` when it sends.
 */
export class FileRow {
  files: readonly File[] = [];
  private readonly changed: () => void;
  private refusal = "";

  constructor(changed: () => void) {
    this.changed = changed;
  }

  clear(): void {
    this.set([]);
  }

  /**
   * Rows are keyed and removed by the File object itself, so two files of the same name stay
   * apart. `busy` locks both adding and removing.
   */
  template(busy: boolean): unknown {
    return html`
      <ul class="qm-report-files" ?hidden=${this.files.length === 0}>
        ${repeat(
          this.files,
          (file) => file,
          (file) => html`<li>
            <span>${file.name}</span>
            <button
              type="button"
              class="qm-button icon"
              aria-label="${t("posts.photos.remove")}: ${file.name}"
              ?disabled=${busy}
              @click=${() => this.set(this.files.filter((one) => one !== file))}
            >
              ${icon("cross")}
            </button>
          </li>`,
        )}
      </ul>
      <p class="qm-status" role="status" data-error ?hidden=${this.refusal === ""}>${this.refusal}</p>
      <button
        type="button"
        class="qm-button"
        ?disabled=${busy || this.files.length >= FILES_MAX}
        @click=${() => this.pick()}
      >
        ${t("ops.issues.addFile")}
      </button>
    `;
  }

  private async pick(): Promise<void> {
    const file = await pickFile(MEDIA);
    // Nothing was picked: the list and any refusal on show stay as they are.
    if (!file) return;
    const refusal = fileRefusal(file);
    // A refused file leaves the list alone and shows why. An accepted one goes last and wipes the
    // earlier refusal.
    this.set(refusal === null ? [...this.files, file] : this.files, refusal ?? "");
  }

  /**
   * Changes to the list pass through here. The array is replaced and not altered, so a list
   * already handed to a sender stays as it was.
   */
  private set(files: readonly File[], refusal = ""): void {
    this.files = files;
    this.refusal = refusal;
    this.changed();
  }
}
