// What the receivers of the crew hear, as pictures of receivers aboard.
import type { AisSnapshot } from "../../data/ais/aisTarget.ts";
import type { MemberAisView } from "../crew/crewView.ts";

export function crewAisSnapshots(crew: readonly MemberAisView[], wallMs: number): AisSnapshot[] {
  return crew.map(({ name, targets, own }) => ({
    now: wallMs / 1000,
    receivedAt: wallMs,
    targets: targets.map((target) => ({ source: "local", via: name || "crew", ...target })),
    own,
  }));
}
