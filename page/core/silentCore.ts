// How the watch looks while its core is silent: its last output would pass for that of a living one.
import { t } from "../../src/i18n/index.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import type { LinkedCore } from "./linkedCore.ts";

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

/** Says that a core outside this page has been silent for so long. `last`: its last word, if it ever spoke. */
export function presentSilence(core: LinkedCore, last: CoreOutput | undefined, silentS: number): void {
  if (last === undefined) {
    core.stand({ state: "starting", silentS });
    return;
  }
  const sound = last.sound?.once ? null : last.sound;
  core.present({ ...silentOutput(last, t("core.coreLagLine", { s: silentS })), sound });
}
