// A core that runs behind its inputs, and a host that fails to keep its state.
import { t as words } from "../../i18n/index.ts";
import { asText } from "../../json.ts";
import { isFiniteNumber, isPositiveNumber } from "../../numbers.ts";
import type { StepClock } from "../context.ts";
import type { CoreCommand, CoreInput, HostFacts } from "../input.ts";
import type { CoreLogRow } from "../request.ts";

const CORE_LAG_WARN_MS = 5000;
const CORE_LAG_ALARM_MS = 10_000;
const CORE_LAG_LOG_EVERY_MS = 5000;
const CORE_LAG_MINUTE_MS = 60_000;

type LagLevel = "ok" | "warning" | "loud";

const levelOf = (lagMs: number): LagLevel =>
  lagMs >= CORE_LAG_ALARM_MS ? "loud" : lagMs >= CORE_LAG_WARN_MS ? "warning" : "ok";

/** How long inputs wait for their step. */
export class CoreLag {
  level: LagLevel = "ok";
  /** Its chime was heard, silenced or ended by a Raise. */
  private held = false;
  /** The wall time at which the present lag rose. */
  private sinceWall = 0;
  private facts: HostFacts | null = null;
  private loggedAt = Number.NEGATIVE_INFINITY;
  private minute: { startM: number; maxLagMs: number; maxQueueDepth: number; steps: number } | null = null;

  take({ t, m }: StepClock, facts: HostFacts | undefined, logs: CoreLogRow[]): void {
    if (!facts || !isFiniteNumber(facts.coreLagMs) || facts.inputClass === "bulk") return;
    const coreLagMs = Math.max(0, facts.coreLagMs);
    this.facts = { ...facts, coreLagMs };
    this.count(m, coreLagMs, facts.queueDepth, logs);
    const level = levelOf(coreLagMs);
    if (level === "ok" && facts.queueDepth <= 1) this.held = false;
    else if (this.level === "ok") this.sinceWall = t;
    if (level === this.level && (level === "ok" || m - this.loggedAt < CORE_LAG_LOG_EVERY_MS)) return;
    this.level = level;
    this.loggedAt = m;
    const { bulkDepth, lastStepMs, lastStepKind } = facts;
    const bulk = isPositiveNumber(bulkDepth) ? { bulkDepth } : {};
    logs.push({ kind: "core-lag", level, ...this.logFields(), ...bulk, lastStepMs, lastStepKind });
  }

  /** The figures of each minute. */
  private count(m: number, lagMs: number, queueDepth: number, logs: CoreLogRow[]): void {
    if (this.minute === null || m < this.minute.startM) {
      this.minute = { startM: m, maxLagMs: 0, maxQueueDepth: 0, steps: 0 };
    }
    const { minute } = this;
    minute.maxLagMs = Math.max(minute.maxLagMs, lagMs);
    minute.maxQueueDepth = Math.max(minute.maxQueueDepth, queueDepth);
    minute.steps += 1;
    const { startM, maxLagMs, maxQueueDepth, steps } = minute;
    if (m - startM < CORE_LAG_MINUTE_MS) return;
    logs.push({
      kind: "core-lag-minute",
      maxLagMs: Math.round(maxLagMs),
      maxQueueDepth,
      steps,
      spanMs: m - startM,
    });
    this.minute = { startM: m, maxLagMs: 0, maxQueueDepth: 0, steps: 0 };
  }

  line(): string | null {
    if (this.facts === null || this.level === "ok") return null;
    return words("core.coreLagLine", { s: Math.round(this.facts.coreLagMs / 1000) });
  }

  get owed(): boolean {
    return this.level === "loud" && !this.held;
  }

  /** It does not chime again until the core has caught up. */
  hold(): void {
    this.held = true;
  }

  /** Since when it lasts, wall ms; null while there is none. */
  get since(): number | null {
    return this.level === "ok" ? null : this.sinceWall;
  }

  logFields(): object {
    if (this.facts === null) return {};
    const { coreLagMs, queueDepth, oldestKind, maxStepMsByKind, droppedByKind, coalescedByKind } = this.facts;
    return { coreLagMs, queueDepth, oldestKind, maxStepMsByKind, droppedByKind, coalescedByKind };
  }
}

const ANSWERS: ReadonlySet<unknown> = new Set([
  ...["anchor.silence", "anchor.drop", "anchor.restore", "anchor.radius", "anchor.raise"],
]);

/** The stores that the host failed to keep, each with the failure's message, and what a damaged one may have lost. */
export class StorageFailures {
  private readonly messages = new Map<string, string>();
  /** The anchor's circle may be an earlier one, and nobody has seen to it yet. */
  private isDoubtful = false;

  take({ event, store, message }: CoreInput, logs: CoreLogRow[]): void {
    const name = asText(store) ?? "snapshot";
    if (event === "storage-kept" && this.messages.delete(name)) {
      logs.push({ kind: "watch-core-storage-kept", store: name });
    }
    if (event === "storage-damaged") {
      this.isDoubtful = name === "snapshot";
      logs.push({ kind: "watch-core-storage-damaged", store: name });
    }
    if (event !== "storage-failed") return;
    const failure = asText(message) || "storage failed";
    if (this.messages.get(name) === failure) return;
    this.messages.set(name, failure);
    logs.push({ kind: "watch-core-storage-failed", store: name, message: failure });
  }

  /** Somebody has seen to the anchor. */
  heard({ type }: CoreCommand): void {
    if (ANSWERS.has(type)) this.isDoubtful = false;
  }

  line(): string | null {
    if (this.messages.has("snapshot")) return words("core.storageFullLine");
    if (this.messages.size > 0) return `${words("core.storageFailureLine")} ${words("core.storageFailureMeans")}`;
    return this.isDoubtful ? words("core.storageDamagedLine") : null;
  }
}
