// This device's logical clock, through all of its crews and restarts.
import type { CrewStepContext } from "../../../context.ts";
import { FLOOR_HLC, type Hlc, isNearHlc, observeHlc } from "../../document/hlc.ts";
import type { Link } from "../linkState.ts";

type ClockLink = Pick<Link, "vault" | "replica">;

/** Whoever invites this device again may have missed how it went, and by whose clock: the invitation is dated after this. */
export function deviceClock({ vault, replica }: ClockLink, { t }: CrewStepContext): Hlc {
  const near = (stamp: Hlc | undefined) => (stamp && isNearHlc(stamp, t) ? stamp : FLOOR_HLC);
  return observeHlc(near(vault.self.clock), near(replica?.record.clock), t, vault.selfId);
}
