// How the watch looks while its core is silent: its last output would pass for that of a living one.
import type { CoreOutput } from "../../src/watch/watchState.ts";

/** `watchLine`: what is said in its place. */
export function silentOutput(last: CoreOutput, watchLine: string): CoreOutput {
  const { presentation, drag } = last.state;
  const liveness = { stall: "APP_NOT_CHECKING", watch: null, statusLine: watchLine } as const;
  const shown = { sourceStatus: null, notes: [], ...presentation, watchLine, liveness };
  const state = {
    ...last.state,
    presentation: shown,
    ...(drag?.anchor && { drag: { ...drag, distanceStale: true } as const }),
  };
  return { ...last, state, watchLine, requests: [], log: [] };
}
