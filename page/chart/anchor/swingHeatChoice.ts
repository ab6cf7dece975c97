// Whose positions the heat of a set anchor is made of, as the user chose: the chart and the console follow.
import type { LatLon } from "../../../src/geo.ts";
import { fmtLen0 } from "../../../src/units.ts";
import { SOURCE_QUIET_MS } from "../../../src/watch/anchor/anchorSource.ts";
import type { SwingCommand } from "../../../src/watch/pageCommand.ts";
import type { ShownSwing, SwingView } from "../../../src/watch/swing/swingGrids.ts";
import type { SwingHeatScale, SwingHeatSources } from "../../model/anchor/anchoringFacts.ts";
import type { FramePass, FrameStep } from "../frame/frameTick.ts";
import type { AnchorOverlay } from "./anchorOverlay.ts";

/** The core adds the heat to what it sends for a minute after it was asked. */
const ASK_MS = 30_000;

/** Where a source of the heat is now. */
export interface SwingPlace extends LatLon {
  /** When it was observed, wall ms. */
  readonly time: number;
  /** The crew device that it is. */
  readonly device: string | null;
}

interface SwingHeatParts {
  readonly anchor: Pick<AnchorOverlay, "setSwingHeat" | "setSwingHeatMark">;
  readonly command: (command: SwingCommand) => void;
  readonly placeOf: (source: ShownSwing, now: number) => SwingPlace | null;
  /** What the user may choose between. */
  readonly offer: (sources: SwingHeatSources) => void;
}

export class SwingHeatChoice implements FrameStep {
  readonly name = "swing heat";
  /** For the console that the user chooses at. */
  readonly callbacks = {
    onSwingHeat: (on: boolean) => {
      this.watch(on);
      this.set({ on });
    },
    onSwingHeatSource: (key: string) => this.set({ key }),
    onSwingHeatScale: (scale: SwingHeatScale) => this.set({ scale }),
  };
  private readonly parts: SwingHeatParts;
  private choice: { readonly on: boolean; readonly key: string | null; readonly scale: SwingHeatScale } = {
    on: false,
    key: null,
    scale: "linear",
  };
  private view: SwingView | null = null;
  private shown: ShownSwing | null = null;
  private asking: ReturnType<typeof setInterval> | undefined;

  /** When the position shown counts as old, wall ms. */
  quietAt = Number.POSITIVE_INFINITY;

  constructor(parts: SwingHeatParts) {
    this.parts = parts;
  }

  /** The heat itself is renewed once in a while; the boat's mark in it goes with her. */
  run({ input }: FramePass): boolean {
    return input && this.placeMark();
  }

  private placeMark(): boolean {
    if (!this.shown) return false;
    const { anchor, placeOf } = this.parts;
    const now = Date.now();
    const place = placeOf(this.shown, now);
    const { end, last } = this.shown.grid;
    const { lat, lon, time, device } = place ?? { lat: end[0], lon: end[1], time: last, device: null };
    this.quietAt = time + SOURCE_QUIET_MS;
    return anchor.setSwingHeatMark({ at: { lat, lon }, silent: now >= this.quietAt, device });
  }

  private watch(on: boolean): void {
    const ask = () => this.parts.command({ type: "swing.watch", on });
    clearInterval(this.asking);
    if (on) this.asking = setInterval(ask, ASK_MS);
    ask();
  }

  /** `swing` of each new watch state. */
  take(view: SwingView | null): void {
    if (view === this.view) return;
    this.view = view;
    this.show();
  }

  private set(changes: Partial<SwingHeatChoice["choice"]>): void {
    this.choice = { ...this.choice, ...changes };
    this.show();
  }

  private show(): void {
    const sources = this.view?.sources ?? [];
    const best = bestOf(sources);
    const chosen = sources.find(({ key }) => key === this.choice.key) ?? best;
    const items = sources.map(({ key, name, grid }) => ({
      key,
      title: name,
      detail: grid.acc === null ? "" : `± ${fmtLen0(grid.acc)}`,
      group: "",
    }));
    this.parts.offer({
      items,
      chosen: chosen?.key ?? null,
      best: best?.key ?? null,
      spanMs: chosen?.grid.cov ?? 0,
    });
    const { on, scale } = this.choice;
    this.shown = on ? chosen : null;
    this.quietAt = Number.POSITIVE_INFINITY;
    this.parts.anchor.setSwingHeat(this.shown && { grid: this.shown.grid, scale });
    this.placeMark();
  }
}

/** The boat's own GPS, else the device that covers most of the time. */
const bestOf = (sources: readonly ShownSwing[]): ShownSwing | null =>
  sources.find(({ key }) => key === "boat") ?? sources.toSorted((a, b) => b.grid.cov - a.grid.cov)[0] ?? null;
