// What the search for a way tells, in the user's language: it reports its failures in English.
import { plans } from "../../../src/i18n/en/plans.ts";
import { type MessageKey, t } from "../../../src/i18n/index.ts";
import type { Plan, RoutedFor } from "../../../src/route/planRecord.ts";
import { fmtLen } from "../../../src/units.ts";
import { isTooShallowFor } from "./drawnPlan.ts";

const KEYS = [
  "plans.auto.noDepthFor",
  "plans.auto.noPathAtStop",
  "plans.auto.noDraft",
  "plans.auto.tooManyFor",
  "plans.auto.tooMany",
  "plans.auto.noPath",
  "plans.auto.noDepth",
  "plans.auto.noDepthAlone",
  "plans.auto.depthChanged",
] as const satisfies readonly (MessageKey & keyof typeof plans)[];

const NO_WATER = " has no connected navigable water within 1.5 km";

/** A failure that no text stands for is shown as it came. */
export function routingWords(failure: string): string {
  if (failure.endsWith(NO_WATER)) {
    const named = failure.slice(0, -NO_WATER.length);
    const from = named.lastIndexOf(": ") + 1;
    const stop = named.slice(from).trimStart();
    return (
      named.slice(0, from && from + 1) + t("plans.auto.noWaterNear", { stop: stop === "stop" ? t("plans.stop") : stop })
    );
  }
  const key = KEYS.find((one) => failure === plans[one] || failure.endsWith(`: ${plans[one]}`));
  return key ? failure.slice(0, -plans[key].length) + t(key) : failure;
}

/** What a plan's ways were found for: of several needs the least, which is all that it can be relied on for. */
export function routedForWords({ graph }: Plan, boat: RoutedFor): string | null {
  const routed = graph.legs.flatMap(({ routedFor }) => routedFor ?? []);
  const needOf = ({ draft, ukc, level }: RoutedFor) => draft + ukc - level;
  const least = routed.reduce<RoutedFor | null>((a, b) => (a && needOf(a) <= needOf(b) ? a : b), null);
  if (!least) return null;
  const [draft, clear] = [fmtLen(least.draft), fmtLen(least.ukc)];
  const words = least.ukc
    ? t(least.assumed ? "plans.routedForClearAssumed" : "plans.routedForClear", { draft, clear })
    : t(least.assumed ? "plans.routedForAssumed" : "plans.routedFor", { draft });
  return graph.legs.some((leg) => isTooShallowFor(leg, boat)) ? `${words} ${t("plans.routedTooShallow")}` : words;
}
