// Decides which way a crew frame goes: over the local network, over the relay, or both.
import { type Hearing, LAN_FRESH_MS } from "./hearing.ts";
import type { FrameRoute } from "./routes.ts";

/** What there is to choose from. */
export interface PathFacts {
  readonly m: number;
  readonly hearing: Hearing;
  /** All other members. */
  readonly members: readonly string[];
  /** This device is leaving a crew. */
  readonly farewell: boolean;
  /** The host was asked to open the line on the local network, and says that it is open. */
  readonly lanStarted: boolean;
  readonly lanRunning: boolean;
  /** Some channel of the crew is joined on the relay. */
  readonly relayJoined: boolean;
  /** Where the host can reach the member alone; null: nowhere. */
  addressOf(member: string): string | null;
}

export interface ChosenPaths {
  /** "all": to every device of the network. Null: not there. */
  readonly lan: "all" | readonly string[] | null;
  readonly relay: boolean;
}

export function choosePaths(facts: PathFacts, route: FrameRoute): ChosenPaths {
  return { lan: lanChoice(facts, route), relay: relayChoice(facts, route) };
}

function lanChoice(facts: PathFacts, { to, urgent }: FrameRoute): ChosenPaths["lan"] {
  const { m, hearing, lanStarted, relayJoined } = facts;
  if (!lanStarted) return null;
  if (!to || urgent || !relayJoined) return "all";
  if (to.some((member) => !hearing.everHeard(member))) return "all";
  const near = to.filter((member) => hearing.isFresh(member, "lan", m));
  if (near.length === 0) return null;
  // One that speaks seldom may have moved to another address meanwhile.
  if (near.some((member) => !hearing.isFresh(member, "lan", m, LAN_FRESH_MS))) return "all";
  const addresses = near.flatMap((member) => facts.addressOf(member) ?? []);
  return addresses.length === near.length ? addresses : "all";
}

function relayChoice(facts: PathFacts, { to, urgent, beat }: FrameRoute): boolean {
  const { m, hearing, members } = facts;
  const isForAll = !to || beat === true;
  const recipients = isForAll ? members : to;
  if (urgent && !beat) return true;
  const byReach = beat || (isForAll && hearing.selfQuiet);
  const isNeeded = relayNeeded(facts, recipients, byReach ? undefined : LAN_FRESH_MS);
  return isNeeded && recipients.some((member) => hearing.isThere(member, m));
}

/** Whether the local network does not reach them all. `withinMs`: absent, each has its own. */
function relayNeeded(
  { m, hearing, farewell, lanRunning }: PathFacts,
  members: readonly string[],
  withinMs: number | undefined,
): boolean {
  return farewell || !lanRunning || members.some((member) => !hearing.isFresh(member, "lan", m, withinMs));
}
