// Keeps this device's own positions for the boat's history, where their owner agreed.
import { finiteOrNull, isFiniteNumber } from "../../../numbers.ts";
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput } from "../../input.ts";
import { guard } from "./guard.ts";
import type { Link } from "./linkState.ts";

type HistoryLink = Pick<Link, "vault" | "hist">;

/** The vessel that this device's positions are kept for; null without consent. */
export const historyScope = ({ vault }: Pick<HistoryLink, "vault">, vesselId: string | null): string | null =>
  vault.self.trackShare && vesselId ? vesselId : null;

/** A "fix" input. `aboard`: whether it was taken aboard, null when nobody can tell. */
export function keepOwnHistory(
  link: HistoryLink,
  c: CrewStepContext,
  { fixTime, lat, lon, acc, sog, cog }: CoreInput,
  vesselId: string | null,
  aboard: boolean | null,
): void {
  const scope = historyScope(link, vesselId);
  if (scope === null || !isFiniteNumber(fixTime) || !isFiniteNumber(lat) || !isFiniteNumber(lon)) return;
  const measures = { accM: finiteOrNull(acc), sogMps: finiteOrNull(sog), cogDeg: finiteOrNull(cog), headingDeg: null };
  guard(c, "crew-history-error", () => {
    link.hist.addFix(c, {
      ...{ kind: 0, member: link.vault.selfId, fixTime, lat, lon },
      ...measures,
      scope: { vesselId: scope, ...(aboard !== null && { aboard }) },
    });
  });
}
