// When and how each member was last heard.
import { GRID_MS } from "../../../ops/quietFix.ts";

/** A member heard within this is live. */
export const LIVE_MS = 15_000;

/** The same for one that speaks once in each tick of the crew's grid, and for all while this device does. */
export const QUIET_FRESH_MS = 2 * GRID_MS + 10_000;
