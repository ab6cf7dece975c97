// What a watch core says that has nothing to say.
import type { CoreOutput, CoreSnapshot } from "../../src/watch/watchState.ts";

const FACTS = { version: "made", stepCount: 0, lastInputKind: null, lastMonotonicMs: 0 };

export const QUIET_OUTPUT: CoreOutput = {
  state: FACTS,
  sound: null,
  alarm: null,
  watchLine: "",
  liveness: null,
  requests: [],
  log: [],
  persist: false,
  wakeAt: null,
};

export const QUIET_SNAPSHOT: CoreSnapshot = { ...FACTS, lang: "en", voice: null, vesselRuns: null };
