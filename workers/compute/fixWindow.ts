// Hands the own boat's window to the page, which answers her fixes from it.
import { type BoatWindow, OWN_BOAT } from "../../src/compute/anchoring/boatWindow.ts";
import type { BoatFixMessage, ComputeWorkerAnswer, SentWindow } from "../../src/compute/computeMessages.ts";
import { errorMessage } from "../../src/errorMessage.ts";
import type { BoatWindows } from "./boatWindows.ts";

export type Tell = (message: ComputeWorkerAnswer, transfer?: Transferable[]) => void;

export class FixWindow {
  private readonly boats: BoatWindows;
  private readonly version: () => string | null;
  private readonly tell: Tell;
  /**
   * Undefined until the first send, which makes even a null window new, so the page is told once
   * that there is none.
   */
  private sent: BoatWindow | null | undefined;
  /**
   * The version, building and failed last told, as one string, so that the three can be compared
   * at once.
   */
  private told = "";

  constructor(boats: BoatWindows, version: () => string | null, tell: Tell) {
    this.boats = boats;
    this.version = version;
    this.tell = tell;
  }

  /** Nothing is sent while nothing changed, and the window only when it is another one. */
  sendFixWindow(): void {
    const { win, building, failed } = this.boats.boatWindowState(OWN_BOAT);
    const state = { version: this.version(), building, failed };
    const told = JSON.stringify([state.version, building, failed]);
    // Compared by identity: a window changed in place would not be sent again.
    const isNew = win !== this.sent;
    if (!isNew && told === this.told) return;
    const copy = win && isNew ? handedOver(win) : null;
    // Without a win key the page's window is unchanged, while null says that there is none. The
    // buffers move with the message, which is why copies are sent and the boat's own arrays stay
    // usable here.
    this.tell({ type: "fix-window", ...state, ...(isNew && { win: copy?.win ?? null }) }, copy?.buffers);
    // Noted after the send, so if that throws, the next call tries the same window again.
    this.sent = win;
    this.told = told;
  }

  takeBoatFix({ id, lon, lat, fp }: BoatFixMessage): void {
    let error: string | undefined;
    try {
      this.boats.keepBoatFix(OWN_BOAT, lon, lat, fp);
      // The inner try keeps two failures apart: here the fix is already kept and just the sending
      // went wrong.
      try {
        this.sendFixWindow();
      } catch (thrown) {
        error = `the boat's window could not be sent (${errorMessage(thrown)})`;
      }
    } catch (thrown) {
      console.error("compute worker: the boat's fix could not be kept", thrown);
      error = `the boat's window could not be kept (${errorMessage(thrown)})`;
    }
    // Sent on success and failure alike, so the page can settle the request with this id. A new
    // window is posted before it.
    this.tell({ type: "boat-fix-kept", id, ...(error !== undefined && { error }) });
  }
}

/** Copies of the large arrays, to be handed over: cloning a message takes three times as long. */
function handedOver({ dist, ...win }: BoatWindow): { readonly win: SentWindow; readonly buffers: Transferable[] } {
  const buffers: Transferable[] = [];
  const copied = <Values extends Int32Array | Uint16Array | Uint8Array | Float32Array>(values: Values): Values => {
    // slice gives each copy a buffer of its own, even if the original is a view into a larger one.
    // A buffer listed twice would make the transfer throw.
    const copy = values.slice() as Values;
    buffers.push(copy.buffer as ArrayBuffer);
    return copy;
  };
  const { sampler, lowConf } = win;
  // A function cannot be posted, so dist is taken out of the window and its result sent as built.
  const { distM, slope } = dist();
  // The spread comes first and the copies replace its arrays. A large array added to BoatWindow
  // needs a line here, or it is cloned.
  const sent = {
    ...win,
    sampler: {
      ...sampler,
      mosaics: sampler.mosaics.map(copied),
      sourceMosaics: sampler.sourceMosaics?.map(copied) ?? null,
    },
    depthCD: copied(win.depthCD),
    known: copied(win.known),
    built: { distM: copied(distM), slope: copied(slope) },
    ...(lowConf && { lowConf: { ...lowConf, sigma: copied(lowConf.sigma) } }),
  };
  return { win: sent, buffers };
}
