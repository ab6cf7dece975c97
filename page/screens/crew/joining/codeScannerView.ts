// The camera's picture in which a code is looked for, with a choice of cameras and a field for a pasted link.
import { html, nothing } from "lit-html";
import { t } from "../../../../src/i18n/index.ts";
import { StatusLine } from "../../../elements/statusLine.ts";
import { View } from "../../../elements/view.ts";
import { startCodeScanner } from "../../../platform/codeScanner.ts";
import "./joining.css";

/**
 * `ideal` is a wish: a camera without this size still opens with the nearest that it has.
 */
const PICTURE = { width: { ideal: 1280 }, height: { ideal: 720 } } as const;

/**
 * The owner calls `start` to open the camera, and `stop` or `close` to free it; making the view
 * opens nothing. Scanned and pasted texts both go to `take`, and the owner's verdict comes back
 * through `say`. This class does not stop the scan after a result.
 */
export class CodeScannerView {
  private readonly take: (text: string, scanned: boolean) => void;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private readonly video = document.createElement("video");
  private readonly pasted = document.createElement("textarea");
  private scan: { readonly stop: () => void } | null = null;
  /**
   * Null until a camera has started or been chosen; from then on each start asks for exactly this
   * one.
   */
  private cameraId: string | null = null;
  private cameras: readonly MediaDeviceInfo[] = [];
  private readonly status = new StatusLine(() => this.view.draw());
  /**
   * Whether the last words said were an error. A camera failure then leaves them standing.
   */
  private hasFailed = false;
  private isPasting = false;

  /** `take` hears each text that was scanned or pasted. */
  constructor(take: (text: string, scanned: boolean) => void) {
    this.take = take;
    const { video, pasted, root } = this;
    root.className = "qm-scanner";
    // Phone browsers may refuse to play a video within the page by itself unless it is muted and
    // inline.
    Object.assign(video, { muted: true, playsInline: true, hidden: true });
    Object.assign(pasted, { className: "qm-input", rows: 3, spellcheck: false, autocapitalize: "off" });
  }

  say(words: string, isError = false): void {
    this.hasFailed = isError;
    if (isError) this.status.fail(words);
    else this.status.say(words);
  }

  start(): void {
    // Ends the running scan first, so that a change of camera doesn't leave two of them open.
    this.stop();
    this.isPasting = false;
    // A bare `facingMode` is only a preference, so a laptop without a rear camera still gets its
    // front one. `exact` fails rather than open another camera than the chosen one.
    const camera = this.cameraId === null ? { facingMode: "environment" } : { deviceId: { exact: this.cameraId } };
    this.scan = startCodeScanner(this.video, {
      video: { ...camera, ...PICTURE },
      onResult: (text) => this.take(text, true),
      onStart: (track) => {
        this.video.hidden = false;
        // The browser made the choice at the first start. Its id lets the picker mark that camera
        // and the next start reopen it.
        this.cameraId = track.getSettings().deviceId ?? null;
        // Listed only now, because browsers hold back the cameras' names until their use is
        // allowed.
        void this.listCameras();
      },
      onError: (error) => {
        console.warn("scanner:", error);
        this.video.hidden = true;
        // Without a picture, pasting is the way left, so its field is unfolded.
        this.isPasting = true;
        if (!this.hasFailed) this.say(`⚠ ${t("crew.scan.cameraUnavailable")}`, true);
      },
    });
    this.view.draw();
  }

  /** Frees the camera. */
  stop(): void {
    this.scan?.stop();
    this.scan = null;
    this.video.hidden = true;
  }

  close(): void {
    this.stop();
    this.view.close();
  }

  private async listCameras(): Promise<void> {
    // A failed listing counts as no cameras, which merely hides the picker.
    const devices = await navigator.mediaDevices.enumerateDevices().catch(() => []);
    this.cameras = devices.filter(({ kind }) => kind === "videoinput");
    this.view.draw();
  }

  private template(): unknown {
    const { video, pasted } = this;
    pasted.placeholder = t("crew.scan.pastePlaceholder");
    pasted.setAttribute("aria-label", t("crew.scan.pasteInstead"));
    // The text goes on as typed, even when empty; false tells `take` that it wasn't scanned.
    const apply = () => this.take(pasted.value, false);
    const toggled = ({ target }: Event) => {
      // Keeps the field in step with what the user unfolds by hand, since each redraw binds `open`
      // to it.
      if (target instanceof HTMLDetailsElement) this.isPasting = target.open;
    };
    return html`
      ${video} ${this.picker()}
      ${this.status.line()}
      <details .open=${this.isPasting} @toggle=${toggled}>
        <summary>${t("crew.scan.pasteInstead")}</summary>
        ${pasted}
        <button type="button" class="qm-button primary" @click=${apply}>${t("crew.scan.apply")}</button>
      </details>
    `;
  }

  private picker(): unknown {
    // With a single camera there is nothing to choose.
    if (this.cameras.length < 2) return nothing;
    const choose = ({ target }: Event) => {
      if (!(target instanceof HTMLSelectElement)) return;
      this.cameraId = target.value;
      this.start();
    };
    return html`<label class="qm-field">
      ${t("crew.scan.camera")}
      <select class="qm-input" @change=${choose}>
        ${this.cameras.map(
          ({ deviceId, label }, i) =>
            html`<option value=${deviceId} ?selected=${deviceId === this.cameraId}>
              ${label || t("crewCore.camera.numbered", { n: i + 1 })}
            </option>`,
        )}
      </select>
    </label>`;
  }
}
