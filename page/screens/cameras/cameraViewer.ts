// Shows a camera that another device of the crew shares, and lets the user change to another one.
import { html, nothing } from "lit-html";
import { type MessageKey, t } from "../../../src/i18n/index.ts";
import { type Dialog, openDialog } from "../../elements/dialogs.ts";
import type { CameraSource, CameraStatus, CameraWatch } from "../../model/cameras/cameraWatch.ts";
import "./cameras.css";

/**
 * CameraWatch holds what is watched, its status and its stream; this class turns them into a
 * dialog. A change there leads to show(), while sync() has to be called when the shared cameras
 * change, as it alone picks a replacement.
 */
export class CameraViewer {
  private readonly cameras: CameraWatch;
  /**
   * One element for the life of the viewer. The template puts this same one in at every redraw, so
   * playback is not torn down.
   */
  private readonly video = document.createElement("video");
  private dialog: Dialog | null = null;

  constructor(cameras: CameraWatch) {
    this.cameras = cameras;
    this.video.playsInline = true;
    this.video.autoplay = true;
    // Browsers let a muted video start without a tap, which autoplay relies on.
    this.video.muted = true;
    cameras.onChange(() => this.show());
  }

  get isOpen(): boolean {
    return this.dialog !== null;
  }

  /** `peerId`: whose cameras; the first device that shares any, unless it is given. */
  open(peerId?: string): void {
    // While the viewer is open a further call changes nothing, not even with another `peerId`.
    if (this.dialog) return;
    this.dialog = openDialog({
      title: () => t("crew.cam.camera"),
      className: "qm-camera",
      content: () => this.content(),
      closed: () => this.closed(),
    });
    // Without a match nothing is chosen here, and sync() falls back on the first device.
    const source = this.cameras.cameraSources.find((known) => known.peerId === peerId);
    if (source) this.watchFirst(source);
    this.sync();
  }

  hide(): void {
    this.dialog?.close();
  }

  /** After each change of what the crew shares. */
  sync(): void {
    // Without a dialog nothing may be watched, so changes of the sources are ignored.
    if (!this.dialog) return;
    const { cameras } = this;
    const { watching, cameraSources: sources } = cameras;
    const source = sources.find(({ peerId }) => peerId === watching?.peerId);
    // True also when the device itself is gone. If only the camera went, the first one of the same
    // device follows; if the device went, the first device does; with no device left, watching
    // stops.
    if (!source?.cameras.some(({ id }) => id === watching?.camera)) {
      const next = source ?? sources[0];
      if (next) this.watchFirst(next);
      else cameras.unwatch();
    } else if (cameras.status === "paused" && !source.paused) this.watch(source.peerId, watching?.camera ?? "");
    this.show();
  }

  private watchFirst({ peerId, cameras }: CameraSource): void {
    // A device that lists no camera is asked for with an empty id.
    this.watch(peerId, cameras[0]?.id ?? "");
  }

  private watch(peerId: string, camera: string): void {
    void this.cameras.watch(peerId, camera);
  }

  /**
   * The dialog is forgotten first, so a change reported because of unwatch() finds none and draws
   * nothing. Dropping the stream frees the element from it.
   */
  private closed(): void {
    this.dialog = null;
    this.video.srcObject = null;
    this.cameras.unwatch();
  }

  private show(): void {
    if (!this.dialog) return;
    const { status, stream } = this.cameras;
    // A paused camera shows no picture, so that an old frame is not taken for a live one.
    const wanted = status === "paused" ? null : stream;
    // Setting srcObject makes the element load anew even for the same stream, so it is set only
    // when it differs.
    if (this.video.srcObject !== wanted) {
      this.video.srcObject = wanted;
      // play() rejects when the browser refuses it or a new load interrupts it; neither needs
      // handling here.
      if (wanted) void this.video.play().catch(() => {});
    }
    this.dialog.view.draw();
  }

  private content(): unknown {
    const { cameras } = this;
    const { watching, cameraSources: sources, status } = cameras;
    const source = sources.find(({ peerId }) => peerId === watching?.peerId);
    // Asks for the same camera once more; does nothing when its device no longer shares.
    const again = () => source && watching && this.watch(source.peerId, watching.camera);
    const isOver = status === "failed" || status === "gone" || status === "busy";
    return html`
      <p class="qm-line" role="status">${cameraLine(status, source?.name ?? "")}</p>
      ${this.video}
      ${this.pickers(sources, source)}
      <div class="qm-actions">
        ${isOver ? html`<button type="button" class="qm-button" @click=${again}>${t("crew.cam.again")}</button>` : nothing}
        <button type="button" class="qm-button primary" data-focus @click=${() => this.hide()}>
          ${t("crew.cam.close")}
        </button>
      </div>
    `;
  }

  private pickers(sources: readonly CameraSource[], source: CameraSource | undefined): unknown {
    const devices = sources.map(({ peerId: id, name }, i) => ({
      id,
      label: name || t("crew.cam.device", { number: i + 1 }),
    }));
    // A new device starts with its first camera, as the id chosen before belongs to the old one.
    const pickDevice = (id: string) => {
      const picked = sources.find(({ peerId }) => peerId === id);
      if (picked) this.watchFirst(picked);
    };
    const pickCamera = (id: string) => source && this.watch(source.peerId, id);
    return [
      picker(t("crew.cam.ofDevice"), devices, source?.peerId, pickDevice),
      picker(t("crew.cam.camera"), source?.cameras ?? [], this.cameras.watching?.camera, pickCamera),
    ];
  }
}

/** Nothing where there is no choice. */
function picker(
  words: string,
  choices: readonly { readonly id: string; readonly label: string }[],
  chosen: string | undefined,
  pick: (id: string) => void,
): unknown {
  // With one choice or none the select would offer nothing to change.
  if (choices.length < 2) return nothing;
  const picked = ({ currentTarget }: Event) => currentTarget instanceof HTMLSelectElement && pick(currentTarget.value);
  return html`<label class="qm-field"
    >${words}
    <select class="qm-input" @change=${picked}>
      ${choices.map(({ id, label }) => html`<option value=${id} ?selected=${id === chosen}>${label}</option>`)}
    </select></label
  >`;
}

/**
 * "paused" is left out because its words depend on the name. For a further status the Record type
 * demands an entry.
 */
const LINES: Readonly<Record<Exclude<CameraStatus, "paused">, MessageKey>> = {
  none: "crew.cam.waiting",
  "not-shared": "crew.cam.waiting",
  connecting: "crew.cam.connecting",
  playing: "crew.cam.playing",
  busy: "crew.cam.busy",
  failed: "crew.cam.failed",
  gone: "crew.cam.failed",
};

function cameraLine(status: CameraStatus, name: string): string {
  if (status === "paused") return name ? t("crew.cam.paused", { name }) : t("crew.cam.pausedUnnamed");
  return t(LINES[status] as "crew.cam.waiting");
}
