// When this device records sound: never, while anchoring, or always while it is aboard.
import { isRecord, parseJson } from "../../../src/json.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { type DeviceTexts, deviceTexts } from "../../platform/deviceTexts.ts";

export const RECORD_MODES = ["never", "anchoring", "always"] as const;
export type RecordMode = (typeof RECORD_MODES)[number];

export interface RingWish {
  /** Sound is to be recorded now. */
  readonly runs: boolean;
  /** It is at some time: what was recorded is kept until then. */
  readonly isOn: boolean;
  /** The user has just asked for it: the microphone may be opened. */
  readonly mayStart: boolean;
}

const KEY = "quillomarn:record-sound";

export class RecordSoundSetting {
  readonly onChange = new Listeners<RecordMode>();
  readonly onRing = new Listeners<RingWish>();
  private readonly texts: Pick<DeviceTexts, "getItem" | "setItem">;
  private kept: { readonly mode: RecordMode; readonly offered: boolean };
  private isAnchoring = false;
  private isAboard = false;

  constructor(texts: Pick<DeviceTexts, "getItem" | "setItem"> = deviceTexts) {
    this.texts = texts;
    const kept = parseJson(texts.getItem(KEY) ?? "");
    const { mode, offered } = isRecord(kept) ? kept : {};
    this.kept = { mode: RECORD_MODES.find((one) => one === mode) ?? "never", offered: offered === true };
  }

  get mode(): RecordMode {
    return this.kept.mode;
  }

  get isOn(): boolean {
    return this.mode !== "never";
  }

  get ringRuns(): boolean {
    return (this.mode === "always" && this.isAboard) || (this.isOn && this.isAnchoring);
  }

  set(mode: RecordMode): void {
    const before = this.mode;
    this.keep({ mode, offered: true });
    if (mode === before) return;
    this.onChange.tell(mode);
    this.tellRing(true);
  }

  setAnchoring(on: boolean): void {
    this.following(true, () => {
      this.isAnchoring = on;
    });
  }

  /** Nobody pressed anything for it: the microphone waits for the next touch. */
  setVessel(isAboard: boolean): void {
    this.following(false, () => {
      this.isAboard = isAboard;
    });
  }

  /** True once: after the first Set the user is asked. */
  takeOffer(): boolean {
    if (this.isOn || this.kept.offered) return false;
    this.keep({ ...this.kept, offered: true });
    return true;
  }

  private following(byUser: boolean, change: () => void): void {
    const before = this.ringRuns;
    change();
    if (this.ringRuns !== before) this.tellRing(byUser);
  }

  private tellRing(byUser: boolean): void {
    const { ringRuns: runs, isOn } = this;
    this.onRing.tell({ runs, isOn, mayStart: runs && byUser });
  }

  private keep(kept: typeof this.kept): void {
    this.kept = kept;
    this.texts.setItem(KEY, JSON.stringify(kept));
  }
}
