// Puts this device's positions, and the boat's as this device reads them, into the position history.
import type { BoatGpsFix } from "../../../src/position/boatGpsFix.ts";
import type { SourceRef } from "../../../src/track/sourceHistory.ts";
import type { RawFix } from "../../../src/track/trackFix.ts";
import type { SourceHistoryStore } from "../../../storage/history/sourceHistoryStore.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { PagePositions } from "./pagePositions.ts";

/** Each write is one row of the journal. */
const WRITE_MS = 5000;
/** While the store refuses them, so many wait of each source. */
const MAX_WAITING = 7200;
/** Some receivers tell a place many times a second. */
const LEAST_APART_MS = 900;

type OwnKind = "device" | "boat";

/** Positions wait here until the device has its id, and until the store takes them. */
export class OwnHistory {
  /** `isFailing` changed. */
  readonly changed = new Listeners<void>();
  /** The store refuses positions: the user is told until it takes them. */
  isFailing = false;
  private readonly store: Pick<SourceHistoryStore, "append">;
  private device: Omit<SourceRef, "kind"> | null = null;
  private waiting: Record<OwnKind, readonly RawFix[]> = { device: [], boat: [] };
  private timer: ReturnType<typeof setTimeout> | undefined;
  private writes: Promise<boolean> = Promise.resolve(true);

  constructor(store: Pick<SourceHistoryStore, "append">) {
    this.store = store;
  }

  /** Under which the crew and the account know this device. */
  get deviceId(): string | null {
    return this.device?.id ?? null;
  }

  setDevice(device: Omit<SourceRef, "kind"> | null): void {
    this.device = device;
  }

  record(kind: OwnKind, fix: RawFix): void {
    const last = this.waiting[kind].at(-1);
    if (last && fix.t > last.t && fix.t - last.t < LEAST_APART_MS) return;
    this.waiting[kind] = [...this.waiting[kind].slice(1 - MAX_WAITING), fix];
    this.timer ??= setTimeout(() => void this.settled(), WRITE_MS);
  }

  /** Adds older positions of this device. Answers whether they stand. */
  async keep(fixes: readonly RawFix[]): Promise<boolean> {
    const { device } = this;
    if (!device) return false;
    return this.store.append({ kind: "device", ...device }, fixes).then(
      () => true,
      (error) => {
        console.warn("position history: older positions not written", error);
        return false;
      },
    );
  }

  /** Resolves when everything recorded so far was written, and answers whether it stands. */
  settled(): Promise<boolean> {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.writes = this.writes.then(() => this.write());
    return this.writes;
  }

  private async write(): Promise<boolean> {
    const { device } = this;
    const { waiting } = this;
    this.waiting = { device: [], boat: [] };
    let isWritten = true;
    let isRefused = false;
    for (const kind of ["device", "boat"] as const) {
      const fixes = waiting[kind];
      if (fixes.length === 0) continue;
      try {
        if (!device) throw new Error("this device has no id yet");
        await this.store.append({ kind, ...device }, fixes);
      } catch (error) {
        if (device) {
          console.warn("position history: not written yet", error);
          isRefused = true;
        }
        this.waiting[kind] = [...fixes, ...this.waiting[kind]].slice(-MAX_WAITING);
        this.timer ??= setTimeout(() => void this.settled(), WRITE_MS);
        isWritten = false;
      }
    }
    // A turn without a position says nothing of the store.
    if (isRefused || waiting.device.length + waiting.boat.length > 0) this.setFailing(isRefused);
    return isWritten;
  }

  private setFailing(isFailing: boolean): void {
    if (isFailing === this.isFailing) return;
    this.isFailing = isFailing;
    this.changed.tell();
  }
}

export interface HistoryFacts {
  /** The vessel that this device is on, if any. */
  readonly vesselId: () => string | null;
  /** Null while nothing tells. */
  readonly ashore: () => boolean | null;
  /** This device itself read the boat's position at that wall time. */
  readonly boatRead: (t: number) => void;
}

export function keepHistory(
  { intake, boat, state }: Pick<PagePositions, "intake" | "boat" | "state">,
  history: OwnHistory,
  { vesselId, ashore, boatRead }: HistoryFacts,
): void {
  intake.steps.push({
    name: "source-history",
    run: ({ origin, time: t, lat, lon, accuracy, speed, heading: course }) => {
      if (origin === "boat") return;
      const vessel = vesselId();
      const isAshore = ashore();
      const tag = vessel !== null && { vesselId: vessel, ...(isAshore !== null && { aboard: !isAshore }) };
      history.record("device", { ...{ t, lat, lon, speed, course }, accuracy: accuracy || null, ...tag });
    },
  });
  boat.steps.push({
    name: "source-history",
    run: ({ time: t, lat, lon, accuracy, speed, heading: course }: BoatGpsFix) => {
      const vessel = vesselId();
      const tag = vessel !== null && { vesselId: vessel, aboard: true };
      history.record("boat", { ...{ t, lat, lon, accuracy, speed, course }, ...tag });
      if (!state()?.instrumentSources?.position) boatRead(t);
    },
  });
}
