// Logs who became reachable on which way, and who stopped being so: after a night one sees when the crew was apart.
import type { CrewStepContext } from "../../context.ts";
import { HEARD_WAYS, type HeardWay, type Hearing } from "./hearing.ts";

/** A member that is live on a way. */
interface Reached {
  readonly peer: string;
  readonly via: HeardWay;
  readonly heardM: number;
}

export class ReachLog {
  private readonly selfId: string;
  /** By member and way; null before the first row. */
  private reached: ReadonlyMap<string, Reached> | null = null;
  private wasRelayOpen: boolean | null = null;

  constructor(selfId: string) {
    this.selfId = selfId;
  }

  write(c: CrewStepContext, members: readonly string[], hearing: Hearing, isRelayOpen: boolean): void {
    const before = this.reached;
    const now = reachedNow(members, hearing, c.m);
    this.reached = now;
    if (before) {
      for (const [key, gone] of before) if (!now.has(key)) logGone(c, gone);
      for (const [key, { peer, via }] of now) if (!before.has(key)) c.log("crew-peer", { peer, via, up: true });
    } else {
      const up = [...now.values()].map(({ peer, via }) => [peer, via]);
      c.log("crew-peer", { start: true, self: this.selfId, peers: members, up });
    }
    if (isRelayOpen === this.wasRelayOpen) return;
    c.log("internet", { via: "relay", up: isRelayOpen, ...(this.wasRelayOpen === null && { start: true }) });
    this.wasRelayOpen = isRelayOpen;
  }
}

function reachedNow(members: readonly string[], hearing: Hearing, m: number): ReadonlyMap<string, Reached> {
  const reached = new Map<string, Reached>();
  for (const peer of members) {
    for (const via of HEARD_WAYS) {
      if (hearing.isLive(peer, via, m)) reached.set(`${peer} ${via}`, { peer, via, heardM: hearing.on(peer, via) });
    }
  }
  return reached;
}

function logGone(c: CrewStepContext, { peer, via, heardM }: Reached): void {
  const quietMs = c.m - heardM;
  c.log("crew-peer", { peer, via, up: false, lastT: c.t - quietMs, quietMs });
}
