// Keeps the last raised anchor, so that it can be set again.
import { isRecord, parseJson } from "../../../src/json.ts";
import type { ToldEvent } from "../../../src/watch/anchor/dragEvents.ts";
import { type DeviceTexts, deviceTexts } from "../../platform/deviceTexts.ts";

const KEY = "quillomarn:raised-anchor";
/** A Raise by mistake is noticed at once. */
const UNDO_MS = 30_000;

/** A raised anchor as its event tells it. */
export type RaiseSnapshot = { readonly [field: string]: unknown };

export interface RaiseUndoOptions {
  /** `undoable`: it was raised a moment ago. `by`: who did it on the crew. */
  readonly onChange: (available: boolean, undoable: boolean, by: string | null) => void;
  /** Whether the boat could still lie there. */
  readonly reachable?: (snapshot: RaiseSnapshot) => boolean;
  readonly texts?: DeviceTexts;
}

export class RaiseUndo {
  snapshot: RaiseSnapshot | null;
  raisedBy: string | null = null;
  private readonly options: RaiseUndoOptions;
  private readonly texts: DeviceTexts;
  private undoUntil = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private told = "";

  constructor(options: RaiseUndoOptions) {
    this.options = options;
    this.texts = options.texts ?? deviceTexts;
    const kept = parseJson(this.texts.getItem(KEY));
    this.snapshot = isRecord(kept) ? kept : null;
  }

  /** An event of the anchor watch. */
  note({ type, action, snapshot, by }: ToldEvent): void {
    if (type !== "anchor") return;
    if (action === "raise") this.remember(isRecord(snapshot) ? snapshot : null, typeof by === "string" ? by : null);
    else if (action === "drop") this.clear();
  }

  remember(snapshot: RaiseSnapshot | null, by: string | null = null): void {
    if (!snapshot) return;
    this.keep(snapshot, by, Date.now() + UNDO_MS);
    this.sync();
  }

  /** Without the moment in which a raise can be undone. */
  put(snapshot: RaiseSnapshot): void {
    this.keep(snapshot, null, 0);
    this.sync();
  }

  clear(notify = true): void {
    this.keep(null, null, 0);
    if (notify) this.sync();
  }

  /** To be called when the boat moved, too: she may have left the anchor's reach. */
  sync(): void {
    clearTimeout(this.timer);
    const { snapshot, options } = this;
    const available = snapshot !== null && (options.reachable?.(snapshot) ?? true);
    const leftMs = this.undoUntil - Date.now();
    const undoable = available && leftMs > 0;
    const told = JSON.stringify([available, undoable, this.raisedBy]);
    if (told !== this.told) options.onChange(available, undoable, this.raisedBy);
    this.told = told;
    if (!undoable) return;
    this.timer = setTimeout(() => {
      this.undoUntil = 0;
      this.sync();
    }, leftMs);
  }

  private keep(snapshot: RaiseSnapshot | null, by: string | null, undoUntil: number): void {
    this.snapshot = snapshot;
    this.raisedBy = by;
    this.undoUntil = undoUntil;
    if (snapshot) this.texts.setItem(KEY, JSON.stringify(snapshot));
    else this.texts.removeItem(KEY);
  }
}
