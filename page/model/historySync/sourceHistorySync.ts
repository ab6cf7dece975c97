// Takes the positions that the crew's devices told into this device's history, and sees that all of them have the same.
import { backoffMs } from "../../../src/backoff.ts";
import { deviceName } from "../../../src/deviceNames.ts";
import { errorMessage } from "../../../src/errorMessage.ts";
import type { SourceRef } from "../../../src/track/sourceHistory.ts";
import type { RawFix } from "../../../src/track/trackFix.ts";
import type { CrewCommand } from "../../../src/watch/crew/crewCommand.ts";
import type { CrewMemberView } from "../../../src/watch/crew/crewView.ts";
import type { HistoryRow } from "../../../src/watch/crew/history/ownHistoryPages.ts";
import type { WorkRunner } from "../../../src/workRunner.ts";
import type { MergedCrewView } from "../crew/crewViewSource.ts";
import { type ExchangeHost, FULL_DAYS, HistoryExchange } from "./historyExchange.ts";
import { HistoryOutbox } from "./historyOutbox.ts";

const SHORT_DAYS = 2;
/** A member that was silent for so long is not spoken to, and after a longer silence it is told everything. */
const QUIET_SKIP_MS = 15_000;
const BACK_FULL_MS = 600_000;
const RESYNC_MS = 1_800_000;
const LOST_GAP_MS = 300_000;

const BATCH_ROWS = 64;
const ACK_DELAY_MS = 5000;
const RETRY = { firstMs: 2000, capMs: 60_000 } as const;

export interface HistorySyncHost {
  readonly store: ExchangeHost["store"];
  readonly work: WorkRunner;
  readonly send: (command: CrewCommand) => void;
  readonly now?: () => number;
}

/** How a member was last synced with. */
interface Synced {
  readonly atMs: number;
  /** How many rows the core had dropped by then. */
  readonly lost: number;
}

export class SourceHistorySync {
  private readonly host: HistorySyncHost;
  private readonly now: () => number;
  private readonly outbox: HistoryOutbox;
  private readonly exchange: HistoryExchange;
  private view: MergedCrewView | null = null;
  private taken = { startId: "", fixes: 0, msgs: 0 };
  private unacked = 0;
  private ackTimer: ReturnType<typeof setTimeout> | undefined;
  private chain: Promise<void> = Promise.resolve();
  private isQueued = false;
  private failures = 0;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly lastQuietMs = new Map<string, number>();
  private readonly synced = new Map<string, Synced>();
  private readonly again = new Set<string>();

  constructor(host: HistorySyncHost) {
    this.host = host;
    this.now = host.now ?? Date.now;
    this.outbox = new HistoryOutbox((to, b) => host.send({ type: "crew.history", to, b }));
    this.exchange = new HistoryExchange({
      store: host.store,
      scope: () => this.scope,
      selfId: () => this.view?.self.id ?? "",
      isShared: (source) => this.isShared(source),
      queue: (to, frame, rank) => this.outbox.queue(to, frame, rank),
      failed: (member) => this.syncAgain(member),
      now: this.now,
    });
  }

  take(view: MergedCrewView): void {
    if (view.crew?.crewId !== this.view?.crew?.crewId) {
      this.outbox.clear();
      this.synced.clear();
    }
    this.view = view;
    this.outbox.pump();
    this.queue();
  }

  /** Resolves when all that was given so far is taken, or has failed. */
  settled(): Promise<void> {
    return this.chain;
  }

  private get scope(): string | null {
    return this.view?.crew?.crewId ?? null;
  }

  /** Of this device and of the members, where they agreed. */
  private isShared(source: string): boolean {
    const { view } = this;
    const [kind, id] = source.split(":");
    if (!view || (kind !== "device" && kind !== "boat")) return false;
    if (id === view.self.id) return view.self.trackShare;
    return view.members.some((member) => member.id === id && member.trackShare);
  }

  /** One after the other; each takes the newest view. */
  private queue(): void {
    if (this.isQueued) return;
    this.isQueued = true;
    this.chain = this.chain.then(async () => {
      this.isQueued = false;
      try {
        await this.takeInbox();
        this.failures = 0;
      } catch (error) {
        this.failures += 1;
        if (this.failures === 1) console.warn("source history: inbox left pending", errorMessage(error));
        // Each view tries too: one that fails brings no timer of its own.
        this.retryTimer ??= setTimeout(
          () => {
            this.retryTimer = undefined;
            this.queue();
          },
          backoffMs(this.failures, RETRY.firstMs, RETRY.capMs),
        );
      }
    });
  }

  private async takeInbox(): Promise<void> {
    const { view, scope } = this;
    if (!view) return;
    if (view.startId !== this.taken.startId) {
      this.taken = { startId: view.startId, fixes: 0, msgs: 0 };
      // A core that started anew counts from none again.
      for (const [id, { atMs }] of this.synced) this.synced.set(id, { atMs, lost: 0 });
    }
    const { fixes, msgs, lost = 0 } = view.history;
    const rows = fixes.filter(([n]) => n > this.taken.fixes);
    const texts = msgs.filter(({ n }) => n > this.taken.msgs);
    if (rows.length + texts.length > 0) await this.host.work.yield();
    try {
      for (let at = 0; at < rows.length; at += BATCH_ROWS) {
        const batch = rows.slice(at, at + BATCH_ROWS);
        await this.host.work.work("crew-history-fixes", batch.length, () => this.write(view, batch));
        this.taken.fixes = batch.at(-1)?.[0] ?? this.taken.fixes;
        this.unacked += batch.length;
      }
      if (scope !== null && scope === this.scope) this.chooseMembers(view.members, lost);
      for (const { n, from, b } of texts) {
        if (scope !== null && view.members.some(({ id }) => id === from)) {
          // A text that makes no sense must not hold back those behind it.
          await this.host.work
            .work("crew-history-messages", 1, () => this.exchange.handle(from, b, scope))
            .catch((error: unknown) => console.warn("source history: message dropped", errorMessage(error)));
        }
        this.taken.msgs = n;
      }
    } finally {
      if (texts.length > 0 || this.unacked >= BATCH_ROWS) this.acknowledge();
      else if (this.unacked > 0) this.ackTimer ??= setTimeout(() => this.acknowledge(), ACK_DELAY_MS);
    }
  }

  private acknowledge(): void {
    clearTimeout(this.ackTimer);
    this.ackTimer = undefined;
    this.unacked = 0;
    this.host.send({ type: "crew.history-seen", ...this.taken });
  }

  private async write(view: MergedCrewView, rows: readonly HistoryRow[]): Promise<void> {
    const sources = new Map<string, { readonly ref: SourceRef; readonly fixes: RawFix[] }>();
    for (const [, kind, id, t, lat, lon, accuracy, speed, course, heading, scope] of rows) {
      const key = `${kind} ${id}`;
      const source = sources.get(key) ?? { ref: refOf(view, kind, id), fixes: [] };
      sources.set(key, source);
      source.fixes.push({ t, lat, lon, accuracy, speed, course, heading, ...scope });
    }
    for (const { ref, fixes } of sources.values()) await this.host.store.append(ref, fixes);
  }

  /** As if it came anew, a while later: by then the disk may have room. */
  private syncAgain(member: string): void {
    if (this.again.has(member)) return;
    this.again.add(member);
    setTimeout(() => {
      this.again.delete(member);
      this.synced.delete(member);
    }, LOST_GAP_MS);
  }

  private chooseMembers(members: readonly CrewMemberView[], lost: number): void {
    const now = this.now();
    for (const { id, quietMs } of members) {
      if (quietMs === null) continue;
      const wasQuietMs = this.lastQuietMs.get(id) ?? 0;
      this.lastQuietMs.set(id, quietMs);
      if (quietMs >= QUIET_SKIP_MS) continue;
      const last = this.synced.get(id);
      const isBack = !last || wasQuietMs >= BACK_FULL_MS;
      const ageMs = last ? now - last.atMs : 0;
      const hasLost = last !== undefined && lost > last.lost && ageMs >= LOST_GAP_MS;
      const isDue = ageMs >= RESYNC_MS && !this.outbox.isWaitingFor(id);
      if (!isBack && !hasLost && !isDue) continue;
      this.synced.set(id, { atMs: now, lost });
      void this.exchange.startSync(id, isBack ? FULL_DAYS : SHORT_DAYS);
    }
  }
}

function refOf({ self, members }: MergedCrewView, kind: 0 | 1, id: string): SourceRef {
  const owner = id === self.id ? self : members.find((member) => member.id === id);
  const name = owner ? owner.label || owner.name || deviceName("", owner.kind) : "";
  return { kind: kind === 0 ? "device" : "boat", id, name };
}
