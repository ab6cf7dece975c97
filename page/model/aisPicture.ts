// Tells the watch core whether vessels are shown: it judges them only then.
import type { CoreHandle } from "../core/coreHandle.ts";
import type { PageSettings } from "./pageSettings.ts";

export class AisPicture {
  private readonly core: Pick<CoreHandle, "command" | "onStanding">;
  private readonly settings: Pick<PageSettings, "prefs" | "onChange">;
  /**
   * Null when the running core has been told nothing yet: it equals neither true nor false, so the
   * next `send` goes out.
   */
  private sent: boolean | null = null;

  constructor(core: Pick<CoreHandle, "command" | "onStanding">, settings: Pick<PageSettings, "prefs" | "onChange">) {
    this.core = core;
    this.settings = settings;
    settings.onChange(() => this.send());
    core.onStanding(({ state }) => {
      if (state !== "running") return;
      // Without this, `send` would find the value unchanged and a restarted core would not hear
      // it.
      this.sent = null;
      this.send();
    });
    this.send();
  }

  private send(): void {
    // Only an explicit false counts as off; a missing setting means shown.
    const on = this.settings.prefs.layers.ais !== false;
    if (on === this.sent) return;
    this.sent = on;
    this.core.command({ type: "ais.picture", on });
  }
}
