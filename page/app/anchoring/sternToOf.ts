// Gives the stern-to tool what it uses of the chart, of the boat's instruments and of the browser's speech.
import { t, voiceTag } from "../../../src/i18n/index.ts";
import { chartDepthProbe } from "../../chart/compute/depthProbes.ts";
import { openSternToHelp } from "../../screens/anchorHelp/anchorHelpPage.ts";
import type { AnchoringFlow } from "../../screens/anchoring/anchoringFlow.ts";
import { type SternToHost, SternToTool } from "../../screens/sternTo/sternToTool.ts";
import type { ChartScreen } from "../pageParts.ts";

/**
 * Builds the host through which the stern-to tool reaches the chart, the measuring line, the depth
 * probes and the speaker. Its closures share two flags: `isHeard` turns true when the first words
 * start and stays so, which speechCheck reads, and `isOurs` tells whether the speech under way is
 * the tool's own, which decides if new words may be spoken.
 */
export function sternToOf(
  { anchor, boat, calls, chart, chartTools, compute, settings, wakeLock, watch }: ChartScreen,
  flow: AnchoringFlow,
  instruments: Pick<SternToHost, "sounderM" | "headingDeg">,
): SternToTool {
  const { speaker } = watch;
  let isHeard = false;
  /** Its own words are cut off by the next ones; an alarm's are not. */
  let isOurs = false;
  return new SternToTool(flow, {
    ...instruments,
    placedLine: () => chartTools.measure?.placedLine ?? null,
    imagery: () => settings.prefs.basemap,
    setImagery: (choice) => chart.setBasemap(choice),
    hideStructures: (on) => chart.setLayerVisible("structures", !on),
    viz: (picture) => anchor.setSternViz(picture),
    lineTool: (line, moved) => chartTools.measure?.beginQuayLine(line, moved),
    endLineTool: () => chartTools.measure?.endQuayLine(),
    probeDepth: (at, hear) => chartDepthProbe(compute.probes, "stern", at, null, hear),
    chartDepthM: () => boat.chartDepthM,
    speak: (text, heard) => {
      // Words that can't be spoken now are dropped, not queued, and `heard` is then not called.
      if (calls.controller.isActive || (speaker.isSpeaking && !isOurs)) return;
      speaker.say({
        ...{ text, lang: voiceTag() },
        onStart: () => {
          isHeard = true;
          heard?.();
        },
        onEnd: () => {
          isOurs = false;
        },
      });
      // Read after `say`: should the end of the words just cut off be reported within that call,
      // it clears the flag, and this sets it again for the new ones.
      isOurs = speaker.isSpeaking;
    },
    // A speaker that is ready but has not yet started any words counts as "unknown", since only
    // onStart shows that speech really begins.
    speechCheck: async () => {
      if (calls.controller.isActive) return { state: "blocked", why: t("chart.speechPausedCall") };
      if (!(await speaker.ready())) return { state: "blocked", why: t("native.speech.browserCannotSpeak") };
      return isHeard ? { state: "ready", why: "" } : { state: "unknown", why: t("native.speech.browserNoVolume") };
    },
    keepAwake: (on) => wakeLock.set("stern-to", on),
    help: openSternToHelp,
  });
}
