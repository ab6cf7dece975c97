// When and how each member was last heard, and what follows from it: who is reached on which way.
import { GRID_MS } from "../../../position/quietFix.ts";
import type { HeardBy, MemberLink, PathName } from "./routes.ts";

/** A member heard within this is live. */
export const LIVE_MS = 15_000;
/** Heard on the local network within this, a member is reached there. */
export const LAN_FRESH_MS = 4_000;
/** Both for one that speaks once in each tick of the crew's grid. */
export const QUIET_FRESH_MS = 2 * GRID_MS + 10_000;
/** One silent for longer does not listen on the relay either. */
const GONE_MS = 120_000;
const HEARD_KEPT = 64;
const NEVER = Number.NEGATIVE_INFINITY;

/** Times are monotonic ms. */
interface Heard {
  /** When a frame came on that way, not carried by another member. */
  readonly lan: number;
  readonly relay: number;
  /** When another member last carried one. */
  readonly bridge: number;
  /** The latest of all. */
  readonly at: number;
  /** The way that is shown. */
  readonly via: PathName;
}

/** The ways on which a member may be heard. */
export const HEARD_WAYS = ["lan", "relay", "bridge"] as const;
export type HeardWay = (typeof HEARD_WAYS)[number];

export class Hearing {
  private readonly members = new Map<string, Heard>();
  /** When each member was first listed, or last forgotten. */
  private readonly listed = new Map<string, number>();
  private quiet: ReadonlySet<string> = new Set();
  /** This device is quiet itself. */
  selfQuiet = false;

  setQuiet(members: ReadonlySet<string>, self: boolean): void {
    this.quiet = members;
    this.selfQuiet = self;
  }

  isQuiet(member: string): boolean {
    return this.quiet.has(member);
  }

  /** The members that there are now. */
  list(members: readonly string[], m: number): void {
    for (const member of members) if (!this.listed.has(member)) this.listed.set(member, m);
    if (this.listed.size === members.length) return;
    const left = new Set(members);
    for (const member of this.listed.keys()) if (!left.has(member)) this.listed.delete(member);
  }

  /** Answers how long the member had been silent; infinite for one never heard. */
  heard(member: string, { path, bridged }: HeardBy, m: number): number {
    const before = this.members.get(member);
    const last = before ?? { lan: NEVER, relay: NEVER, bridge: NEVER, at: NEVER, via: path };
    const isStillOnLan = path === "relay" && m - last.lan < LIVE_MS;
    const via = bridged ? last.via : isStillOnLan ? "lan" : path;
    this.members.set(member, { ...last, [bridged ? "bridge" : path]: m, at: m, via });
    // A member keeps its place, however often it is heard.
    if (this.members.size > HEARD_KEPT) this.members.delete([...this.members.keys()][0] ?? "");
    return m - last.at;
  }

  /** A copy of a frame came by another way: it tells of the way alone. */
  credit(member: string, { path, bridged }: HeardBy, m: number): void {
    const before = this.members.get(member);
    if (before) this.members.set(member, { ...before, [bridged ? "bridge" : path]: m });
  }

  /** The member answered. */
  reached(member: string, m: number): void {
    const before = this.members.get(member);
    if (before) this.members.set(member, { ...before, [before.via]: m, at: m });
  }

  /** Without a member: all. It counts as there for a while, as if it had just come. */
  forget(member: string | undefined, m: number): void {
    if (member === undefined) {
      this.members.clear();
      this.listed.clear();
    } else {
      this.members.delete(member);
      if (this.listed.has(member)) this.listed.set(member, m);
    }
  }

  everHeard(member: string): boolean {
    return this.members.has(member);
  }

  /** When it was last heard on that way; minus infinity: never. */
  on(member: string, way: HeardWay): number {
    return this.members.get(member)?.[way] ?? NEVER;
  }

  /** The other's quietness counts, never this device's own: the other one may speak every second and have gone. */
  reachMs(member: string): number {
    return this.isQuiet(member) ? QUIET_FRESH_MS : LAN_FRESH_MS;
  }

  /** How long after its last frame a member counts as heard. */
  heardMs(member: string): number {
    return this.selfQuiet || this.isQuiet(member) ? QUIET_FRESH_MS : LAN_FRESH_MS;
  }

  liveMs(member: string): number {
    return this.selfQuiet || this.isQuiet(member) ? QUIET_FRESH_MS : LIVE_MS;
  }

  isFresh(member: string, path: PathName, m: number, withinMs = this.reachMs(member)): boolean {
    return m - this.on(member, path) < withinMs;
  }

  isLive(member: string, way: HeardWay, m: number): boolean {
    return m - this.on(member, way) < this.liveMs(member);
  }

  /** It may hear this device, though this device may not hear it. */
  isThere(member: string, m: number): boolean {
    return m - Math.max(this.members.get(member)?.at ?? NEVER, this.listed.get(member) ?? NEVER) < GONE_MS;
  }

  heardUntil(member: string, m: number): number | null {
    const until = (this.members.get(member)?.at ?? NEVER) + this.heardMs(member);
    return until > m ? until : null;
  }

  /** `strict`: a quiet member has no longer than another. */
  link(member: string, m: number, strict: boolean): MemberLink {
    const heard = this.members.get(member);
    if (!heard) return { path: null, quietMs: null, live: false };
    const quietMs = m - heard.at;
    return { path: heard.via, quietMs, live: quietMs < (strict ? LIVE_MS : this.liveMs(member)) };
  }

  /** When a member stops being reached on the local network, and being live on each way. */
  due(): readonly number[] {
    return [...this.members].flatMap(([member, heard]) => [
      heard.lan + this.reachMs(member),
      ...HEARD_WAYS.map((way) => heard[way] + this.liveMs(member)),
    ]);
  }
}
