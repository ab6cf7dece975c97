// Joins the settings that the watch goes by, and the button that has depths and distances said aloud.
import { CoreSettings } from "../../model/coreSettings.ts";
import { calloutsTool } from "../../screens/instruments/calloutsTool.ts";
import { followVesselWatch } from "../../screens/watchNotes/vesselWatchLine.ts";
import type { PageParts } from "../pageParts.ts";

export function joinWatchSettings({ callouts, settings, watch, layout, status }: PageParts): void {
  const { core, speaker } = watch;
  const told = new CoreSettings(core, settings, speaker);
  followVesselWatch(core, status);
  callouts.changed.add(() => {
    const on = callouts.source === "sounder";
    speaker.saysDepths = on;
    told.setCallouts(on);
  });
  layout.mount("rail", calloutsTool({ core, speaker, status, layout, callouts }), "callouts");
}
