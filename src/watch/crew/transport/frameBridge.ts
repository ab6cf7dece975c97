// Carries frames on to members that only this device reaches: from the local network to the relay, and back.
import type { CrewStepContext } from "../../context.ts";
import { type Hearing, LAN_FRESH_MS, QUIET_FRESH_MS } from "./hearing.ts";
import type { BridgedFrame, PathName, TransportOwner } from "./routes.ts";

/** What these hold is sent once, so a frame with them waits for members that become reachable. */
const KEEP_KINDS: ReadonlySet<string> = new Set(["call", "cam", "raise", "silence"]);
const KEEP_MS = 10_000;
const KEPT_MAX = 64;

/** What the bridge rests on. */
export interface BridgeBanks {
  readonly owner: Pick<TransportOwner, "selfId" | "wrap" | "wanted">;
  readonly hearing: Hearing;
  /** All other members. */
  members(): readonly string[];
  /** Whether a frame around this one may go that way now. */
  isOpen(path: PathName, sealed: Uint8Array): boolean;
  /** To every device there. False: it cannot go that way. */
  carry(c: CrewStepContext, path: PathName, channel: string, sealed: Uint8Array): boolean;
}

interface Entry extends BridgedFrame {
  /** When it came, before it waited to be read. */
  readonly cameM: number;
  /** Until when it is tried; one that passes is tried once. */
  readonly untilM: number;
  readonly isKept: boolean;
  readonly served: Set<string>;
}

export class FrameBridge {
  private readonly banks: BridgeBanks;
  /** By the frames' keys, the oldest first. */
  private readonly entries = new Map<string, Entry>();

  constructor(banks: BridgeBanks) {
    this.banks = banks;
  }

  offer(c: CrewStepContext, frame: BridgedFrame): void {
    if (this.entries.has(frame.key)) return;
    const isKept = frame.kinds.some((kind) => KEEP_KINDS.has(kind));
    const untilM = isKept ? c.m + KEEP_MS : Number.NEGATIVE_INFINITY;
    const entry = { ...frame, cameM: c.m - frame.heldMs, untilM, isKept, served: new Set<string>() };
    this.entries.set(frame.key, entry);
    this.try(c, entry);
    if (this.entries.size <= KEPT_MAX) return;
    const oldest = [...this.entries.values()].find((one) => !one.isKept) ?? [...this.entries.values()][0];
    this.entries.delete(oldest?.key ?? "");
  }

  tick(c: CrewStepContext): void {
    for (const [key, entry] of this.entries) {
      if (entry.untilM <= c.m) this.entries.delete(key);
      else this.try(c, entry);
    }
  }

  due(): readonly number[] {
    return [...this.entries.values()].map(({ untilM }) => untilM);
  }

  private try(c: CrewStepContext, entry: Entry): void {
    const { owner, isOpen, carry } = this.banks;
    const path = entry.path === "lan" ? "relay" : "lan";
    const needy = this.needy(entry, path, c.m);
    if (needy.length === 0 || !isOpen(path, entry.sealed) || this.isServedByOthers(entry, path, needy, c.m)) return;
    const wrapped = owner.wrap(c, entry.channel, entry.sealed, Math.round(c.m - entry.cameM));
    if (!wrapped || !carry(c, path, wrapped.channel, wrapped.sealed)) return;
    for (const member of needy) entry.served.add(member);
    c.log("crew-bridge", { to: path, members: needy.length, kinds: entry.kinds.join(",") });
  }

  /** The members that hear this device on the other way, and not the one that the frame came on. */
  private needy(entry: Entry, path: PathName, m: number): readonly string[] {
    const { hearing, owner, members } = this.banks;
    return members().filter(
      (member) =>
        member !== entry.sender &&
        (entry.to === undefined || entry.to === member) &&
        !entry.served.has(member) &&
        hearing.isFresh(member, path, m) &&
        !hearing.isFresh(member, entry.path, m, this.windowMs(entry, member)) &&
        owner.wanted(member, entry.kinds),
    );
  }

  /** The sender reaches them itself, or another member does, of whom the first by id carries. */
  private isServedByOthers(entry: Entry, path: PathName, needy: readonly string[], m: number): boolean {
    const { hearing, owner, members } = this.banks;
    const areQuiet = needy.every((member) => hearing.isQuiet(member));
    const senderMs = areQuiet ? QUIET_FRESH_MS : hearing.heardMs(entry.sender);
    if (hearing.isFresh(entry.sender, path, m, entry.isKept ? LAN_FRESH_MS : senderMs)) return true;
    return members().some(
      (member) =>
        member !== entry.sender &&
        member < owner.selfId &&
        hearing.isFresh(member, "lan", m, this.windowMs(entry, member)) &&
        hearing.isFresh(member, "relay", m, this.windowMs(entry, member)),
    );
  }

  /** An alarm that comes twice does no harm; one that does not come does. */
  private windowMs({ isKept }: Entry, member: string): number {
    return isKept ? LAN_FRESH_MS : this.banks.hearing.reachMs(member);
  }
}
