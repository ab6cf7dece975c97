// Says that the sound of an anchoring is wanted and not recorded, and starts it.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { View } from "../../elements/view.ts";
import { APP, type CaptureStatus } from "../../model/dropAudio/dropAudioCapture.ts";
import "./watchNotes.css";

/**
 * Picks the one thing the user can do about it. The three failures that opening the page cannot
 * mend come first, so "denied" on a hidden page still asks for the microphone.
 */
function why({ failure }: CaptureStatus): string {
  if (failure === "denied") return t("ops.audio.lineAllowMic", APP);
  if (failure === "no-memory") return t("ops.audio.lineNoMemory");
  if (failure !== null && failure !== "hidden") return t("ops.audio.lineMicFailed");
  // Reached with no failure or with "hidden": what helps then depends on whether the page can be
  // seen at this moment, not on what was seen when the recording stopped.
  return document.visibilityState === "hidden" ? t("ops.audio.lineOpenApp", APP) : t("ops.audio.lineTapStart");
}

export class AudioStatusLine {
  private readonly start: () => void;
  private readonly changed: () => void;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private words: string | null = null;

  /** `changed`: the page has to make room. */
  constructor(start: () => void, changed: () => void) {
    this.start = start;
    this.changed = changed;
    this.root.className = "qm-set-notes";
  }

  sync(status: CaptureStatus): void {
    const words = status.isEnabled && !status.isRunning ? t("ops.audio.lineOff", { why: why(status) }) : null;
    // The finished sentence is compared, so a status that changes nothing readable costs no
    // drawing and no new layout, while another reason or another language does redraw.
    if (words === this.words) return;
    this.words = words;
    this.view.drawNow();
    this.changed();
  }

  private template(): unknown {
    if (this.words === null) return nothing;
    return html`<div class="qm-sline" data-whole data-sev="warn" role="status">
      <span>${this.words}</span>
      <button type="button" class="qm-button" @click=${this.start}>${t("ops.audio.start")}</button>
    </div>`;
  }
}
