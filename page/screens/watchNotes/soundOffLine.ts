// Says that alarms cannot sound, and turns the sound on at the next touch: browsers allow it no sooner.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { View } from "../../elements/view.ts";
import type { ToneOutput } from "../../platform/toneOutput.ts";
import "./watchNotes.css";

const CHECK_MS = 1000;
const TOUCHES = ["pointerup", "click", "keydown"] as const;

export interface SoundOffOptions {
  readonly audio: Pick<ToneOutput, "running" | "primed" | "resume" | "prime" | "onStateChange">;
  /** This page sounds the alarms, and one may come. */
  readonly needsPageAudio: () => boolean;
  /** Starting the sound now would be felt. */
  readonly busy?: () => boolean;
}

export class SoundOffLine {
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  /** While set, nothing changes. */
  held = false;
  private readonly options: SoundOffOptions;
  private isShown = false;
  /** One silent tone waits for the touch: each further one would cost memory, all night long. */
  private hasPrimed = false;
  private priming: ReturnType<typeof setTimeout> | undefined;

  constructor(options: SoundOffOptions) {
    this.options = options;
    const { audio } = options;
    const wake = () => {
      if (!audio.running) audio.resume();
    };
    for (const touch of TOUCHES) window.addEventListener(touch, wake, { capture: true, passive: true });
    audio.onStateChange(() => this.sync());
    setInterval(() => this.sync(), CHECK_MS);
  }

  show(on: boolean): void {
    if (on === this.isShown) return;
    this.isShown = on;
    this.view.draw();
  }

  sync(): void {
    if (this.held) return;
    const { needsPageAudio, audio } = this.options;
    const isNeeded = needsPageAudio();
    if (isNeeded) this.schedulePrime();
    else this.cancelPrime();
    this.show(isNeeded && !audio.running);
  }

  schedulePrime(): void {
    const { audio, busy, needsPageAudio } = this.options;
    if (this.hasPrimed || audio.primed || this.priming !== undefined) return;
    this.priming = setTimeout(
      () => {
        this.priming = undefined;
        if (!needsPageAudio() || audio.primed) return;
        if (busy?.()) this.schedulePrime();
        else {
          this.hasPrimed = true;
          audio.prime();
          this.sync();
        }
      },
      busy?.() ? CHECK_MS : 0,
    );
  }

  private cancelPrime(): void {
    clearTimeout(this.priming);
    this.priming = undefined;
  }

  private template(): unknown {
    if (!this.isShown) return nothing;
    return html`<button type="button" class="qm-sound-off" @click=${() => this.options.audio.resume()}>
      <strong>${t("anchorConsole.soundOff")}</strong><span>${t("anchorConsole.soundOffTap")}</span>
    </button>`;
  }
}
