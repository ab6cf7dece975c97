// Whose positions the heat of a set anchor is made of, as the user chose: the chart and the console follow.
import { fmtLen0 } from "../../../src/units.ts";
import type { CoreCommand } from "../../../src/watch/input.ts";
import type { ShownSwing, SwingView } from "../../../src/watch/swing/swingGrids.ts";
import type { AnchorConsole } from "../../screens/anchorConsole/anchorConsole.ts";
import type { SwingHeatScale } from "../../screens/anchorConsole/swingHeatOptions.ts";
import type { AnchorOverlay } from "./anchorOverlay.ts";

/** The core adds the heat to what it sends for a minute after it was asked. */
const ASK_MS = 30_000;

export class SwingHeatChoice {
  /** For the console that the user chooses at. */
  readonly callbacks = {
    onSwingHeat: (on: boolean) => {
      this.watch(on);
      this.set({ on });
    },
    onSwingHeatSource: (key: string) => this.set({ key }),
    onSwingHeatScale: (scale: SwingHeatScale) => this.set({ scale }),
  };
  private readonly anchor: Pick<AnchorOverlay, "setSwingHeat">;
  private choice: { readonly on: boolean; readonly key: string | null; readonly scale: SwingHeatScale } = {
    on: false,
    key: null,
    scale: "linear",
  };
  private view: SwingView | null = null;
  private readonly command: (command: CoreCommand) => void;
  private asking: ReturnType<typeof setInterval> | undefined;
  console: Pick<AnchorConsole, "setSwingHeatSources"> | null = null;

  constructor(anchor: Pick<AnchorOverlay, "setSwingHeat">, command: (command: CoreCommand) => void) {
    this.anchor = anchor;
    this.command = command;
  }

  private watch(on: boolean): void {
    const ask = () => this.command({ type: "swing.watch", on });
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
    this.console?.setSwingHeatSources(items, chosen?.key ?? null, best?.key ?? null, chosen?.grid.cov ?? 0);
    const { on, scale } = this.choice;
    this.anchor.setSwingHeat(on && chosen ? { grid: chosen.grid, scale } : null);
  }
}

/** The boat's own GPS, else the device that covers most of the time. */
const bestOf = (sources: readonly ShownSwing[]): ShownSwing | null =>
  sources.find(({ key }) => key === "boat") ?? sources.toSorted((a, b) => b.grid.cov - a.grid.cov)[0] ?? null;
