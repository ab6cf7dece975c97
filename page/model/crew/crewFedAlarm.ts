// Which of this device's alarms rests on what another device of the crew sends.
import { crewInstrumentSourceText } from "../../../src/crew/instrumentSourceText.ts";
import { t } from "../../../src/i18n/index.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import { CrewRoster } from "./crewRoster.ts";

export interface CrewFedAlarm {
  readonly alarm: "anchor" | "grounding" | "sounder";
  /** What it reads and from whom, in words. */
  readonly from: string;
}

const DEVICE = "device:";

/** The one that matters most; null without any. */
export function crewFedAlarm({ crew, armed, depth, drag }: WatchState): CrewFedAlarm | null {
  if (!crew?.crew || !armed) return null;
  const roster = new CrewRoster(crew);
  const via = (words: string, id: string) => crewInstrumentSourceText(words, { name: roster.named(id) });
  const { positionFromCrew = null, boatFromCrew = null, depthFromCrew = null } = depth ?? {};

  // An anchor alarm that drag reports as off leaves null here, so the grounding and sounder checks
  // below still get their turn.
  const source = armed.anchor && !drag?.alarmOff ? armed.sourceKey : null;
  if (source?.startsWith(DEVICE)) return { alarm: "anchor", from: roster.named(source.slice(DEVICE.length)) };
  // The boat's GPS counts only where a crew device passes it on. With boatFromCrew null the anchor
  // does not rest on the crew, and the search goes on.
  if (source === "boat" && boatFromCrew !== null) {
    return { alarm: "anchor", from: via(t("core.source.boat"), boatFromCrew) };
  }

  const position =
    positionFromCrew === null
      ? null
      : positionFromCrew === "boat"
        ? via(t("core.source.boat"), boatFromCrew ?? "")
        : roster.named(positionFromCrew);
  // Grounding rests on the position alone here; a depth from the crew does not make it crew-fed.
  if (armed.grounding && position !== null) return { alarm: "grounding", from: position };
  if (!armed.sounder) return null;
  // The depth's sender is named before the position's. Only with depthFromCrew null does an armed
  // sounder name who gives the position.
  if (depthFromCrew !== null) return { alarm: "sounder", from: via(t("chart.sounder"), depthFromCrew) };
  return position === null ? null : { alarm: "sounder", from: position };
}
