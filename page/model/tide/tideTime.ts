// The moment at which the page asks for the tide. The core hears what hour it is by the boat's receivers: the clock of a
// computer may be hours off.
import type { CoreHandle } from "../../core/coreHandle.ts";

export type TideTime = (wallMs: number) => number;

export const tideTimeOf =
  (core: Pick<CoreHandle, "watchState">): TideTime =>
  (wallMs) =>
    wallMs + (core.watchState?.utcAheadMs ?? 0);
