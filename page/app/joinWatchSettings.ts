// Joins the settings that the watch goes by, and the switch that lets it say the depth.
import { CoreSettings } from "../model/coreSettings.ts";
import { calloutsTool } from "../screens/instruments/calloutsTool.ts";
import { followVesselWatch } from "../screens/watchNotes/vesselWatchLine.ts";
import type { PageParts } from "./pageParts.ts";

export function joinWatchSettings({ settings, watch, layout, status }: PageParts): void {
  const { core, speaker } = watch;
  const told = new CoreSettings(core, settings, speaker);
  followVesselWatch(core, status);
  const set = (on: boolean) => {
    speaker.saysDepths = on;
    told.setCallouts(on);
  };
  layout.mount("rail", calloutsTool({ core, speaker, status, set }), "callouts");
}
