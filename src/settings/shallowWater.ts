// From which depth on water is no longer shaded as shallow.
import { type BoatParams, keelDraftM } from "./boatParams.ts";
import type { PagePrefs } from "./pagePrefs.ts";

/** For whoever has no boat. */
export const SHALLOW_M = 5;
/** Of water that is no longer shallow for a deep keel. */
const UNDER_KEEL_M = 2;

/** As the user chose, else so that no water near the keel's depth looks deep. */
export const shallowWaterM = (params: BoatParams, { shallowDepth }: Pick<PagePrefs, "shallowDepth">): number =>
  shallowDepth ?? Math.max(SHALLOW_M, keelDraftM(params) + UNDER_KEEL_M);
