// Tells a host's own service whether an output of the core is news to it.
import type { CoreOutput, WatchState } from "../watchState.ts";
import { steadyDrag } from "./pageOutput.ts";

/** Sections that the core sends only when they changed. */
const SERVICE_SECTIONS: readonly string[] = [
  "instruments",
  "localInstruments",
  "localAis",
  "crew",
  "crewHistory",
  "depth",
  "aboard",
  "presentation",
  "weather",
  "alarmSources",
  "trackFix",
  "chart",
  "collision",
];
const SERVICE_IGNORED: ReadonlySet<string> = new Set([
  "stepCount",
  "lastInputKind",
  "lastMonotonicMs",
  "observationClock",
  ...SERVICE_SECTIONS,
]);

export class ServiceNews {
  private lastState: string | undefined;
  private lastPresentation: string | undefined;

  /** Whether an output's state is news. */
  state(state: WatchState): boolean {
    const told = Object.entries(state).filter(([section]) => !SERVICE_IGNORED.has(section));
    const { drag } = state;
    const text = JSON.stringify([told.filter(([section]) => section !== "drag"), drag && steadyDrag(drag)]);
    const changed = text !== this.lastState;
    this.lastState = text;
    return changed || SERVICE_SECTIONS.some((section) => section in state);
  }

  /** Whether what is shown and sounded changed. */
  presentation({ sound, alarm, watchLine, deadman }: CoreOutput): boolean {
    const text = JSON.stringify([sound, alarm, watchLine, deadman]);
    const changed = text !== this.lastPresentation;
    this.lastPresentation = text;
    return changed;
  }
}
