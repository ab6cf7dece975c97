// Tells the watch core what of the vessels is shown: it judges them only then.
import type { AisSnapshot } from "../../../src/data/ais/aisTarget.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { PageSettings } from "../pageSettings.ts";

export class AisPicture {
  private readonly core: Pick<CoreHandle, "command" | "onStanding">;
  private readonly settings: Pick<PageSettings, "prefs" | "onChange">;
  private sent: boolean | null = null;
  private focus: number | null = null;
  private internet: AisSnapshot | null = null;

  constructor(core: Pick<CoreHandle, "command" | "onStanding">, settings: Pick<PageSettings, "prefs" | "onChange">) {
    this.core = core;
    this.settings = settings;
    settings.onChange(() => {
      if (this.isOn !== this.sent) this.send();
    });
    core.onStanding(({ state }) => {
      if (state === "running") this.send();
    });
    this.send();
  }

  get isOn(): boolean {
    return this.settings.prefs.layers.ais !== false;
  }

  /** The vessel whose card is open. */
  setFocus(mmsi: number | null): void {
    if (mmsi === this.focus) return;
    this.focus = mmsi;
    this.send();
  }

  /** What the receivers of others hear around the boat. */
  setInternet(internet: AisSnapshot | null): void {
    if (internet === this.internet) return;
    this.internet = internet;
    this.send();
  }

  /** Each command says all: a core that was started anew knows nothing. */
  private send(): void {
    const { core, focus, internet, isOn } = this;
    this.sent = isOn;
    core.command({ type: "ais.picture", on: isOn, focus, internet });
  }
}
