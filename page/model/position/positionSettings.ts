// Tells the watch core which position the track follows, and how long the boat is.
import { hullLoaM } from "../../../src/settings/boatParams.ts";
import type { PositionCommand } from "../../../src/watch/positionSource.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";

export interface PositionSettingsFacts {
  readonly loa: number | null;
  /** This device has no GPS that can be used. */
  readonly ownGpsNone: boolean;
  readonly crewId: string | null;
  /** The vessel that positions are kept for; undefined while the page does not know. */
  readonly historyVesselId?: string | null | undefined;
}

export class PositionSettings {
  private readonly core: Pick<CoreHandle, "command" | "onStanding">;
  private sent = "";

  constructor(core: PositionSettings["core"]) {
    this.core = core;
    // What was said while another tab watched reached nobody.
    core.onStanding(({ state }) => {
      if (state === "running") this.sent = "";
    });
  }

  /** Sends what changed. Another crew hears it again. */
  send({ loa, ownGpsNone, crewId, historyVesselId }: PositionSettingsFacts): void {
    const command: PositionCommand = {
      type: "position.settings",
      trackSource: ownGpsNone ? "boat" : "self",
      loa: hullLoaM({ loa }),
      ...(historyVesselId !== undefined && { historyVesselId }),
    };
    const text = `${JSON.stringify(command)} ${crewId}`;
    if (text === this.sent) return;
    this.sent = text;
    this.core.command(command);
  }
}
