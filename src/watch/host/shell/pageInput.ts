// What a host that feeds the core itself still takes from its page.
import { isRecord } from "../../../json.ts";
import type { CoreInput, HostPower } from "../../input.ts";
import { isHostInput } from "./inputClass.ts";

const PAGE_KINDS: ReadonlySet<string> = new Set([
  "command",
  "watch",
  "fix",
  "depth-sample",
  "instruments",
  "ais",
  "tide",
]);
/** The host has its own of these while it holds a watch. */
const HOST_OWNED: ReadonlySet<string> = new Set(["watch", "fix", "ais"]);
const HOLDS = ["anchor", "grounding", "sounder", "tracking", "instruments", "audio", "crew"] as const;

/** The page's input without its clocks, which the host stamps anew; nothing when the host does not take it. */
export function pageInput(input: unknown, holds: boolean): CoreInput | undefined {
  if (!isHostInput(input) || !PAGE_KINDS.has(input.kind) || (holds && HOST_OWNED.has(input.kind))) return undefined;
  const { t: _t, m: _m, ...rest } = input;
  return rest;
}

/** Whether a host holds anything for a watch, and so feeds its own position, watch and AIS. */
export function hostHolds(power: HostPower): boolean {
  return isRecord(power) && HOLDS.some((hold) => Boolean(power[hold]));
}
