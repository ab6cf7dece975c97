// Where a phone's battery went: how long each thing that keeps it awake was held, in rows of ten minutes.
import { isRecord, type JsonRecord, recordOf } from "../../../json.ts";
import { batteryCharging } from "../../power/battery.ts";

export const POWER_LEDGER_MS = 600_000;

/** What a phone can hold, and in how many ways. Mode 0 is "not held". */
export const HOLDS = {
  screen: 1,
  gps: 2,
  wifi: 2,
  cpu: 1,
  mic: 1,
  lan: 1,
  relay: 1,
  net: 1,
  ais: 1,
  cell: 1,
} as const;

interface Hold {
  mode: number;
  since: number;
  /** In each mode from 1 up. */
  readonly ms: number[];
}

export type PowerRow = JsonRecord;

export class PowerLedger {
  private last: number;
  private closed = false;
  private charging: boolean | undefined;
  private readonly holds: ReadonlyMap<string, Hold>;

  /** `m`: monotonic milliseconds, as everywhere here. */
  constructor(m: number) {
    this.last = m;
    this.holds = new Map(
      Object.entries(HOLDS).map(([key, modes]) => [key, { mode: 0, since: m, ms: new Array<number>(modes).fill(0) }]),
    );
  }

  /** When the next row is due, or null after the last. */
  get due(): number | null {
    return this.closed ? null : this.last + POWER_LEDGER_MS;
  }

  hold(key: unknown, mode: unknown, m: number): void {
    const hold = typeof key === "string" ? this.holds.get(key) : undefined;
    if (this.closed || !hold || typeof mode !== "number" || !Number.isInteger(mode)) return;
    if (mode < 0 || mode > hold.ms.length || mode === hold.mode) return;
    count(hold, m);
    hold.mode = mode;
  }

  /** `why`: "start", "tick", "stop", "battery", or a reason of the phone's own. */
  sample(why: string, m: number, facts: JsonRecord): PowerRow | null {
    const charging = isRecord(facts.battery) ? batteryCharging(facts.battery) : undefined;
    const before = this.charging;
    this.charging = charging ?? before;
    if (why === "battery" && (charging === undefined || before === undefined || charging === before)) return null;
    if (this.closed || (why === "tick" && m - this.last < POWER_LEDGER_MS)) return null;
    const row: { [field: string]: unknown } = {
      why: why !== "battery" ? why : charging ? "charge-start" : "charge-stop",
      dt: (m - this.last) / 1000,
    };
    for (const [key, hold] of this.holds) {
      count(hold, m);
      row[key] = [hold.mode, ...hold.ms.map((ms) => ms / 1000)];
      hold.ms.fill(0);
    }
    this.last = m;
    this.closed = why === "stop";
    const { pct = null, tempC = null, sound } = facts;
    return { ...row, pct, charging: charging ?? null, tempC, alarm: alarmOf(facts), sound: sound ?? "off" };
  }
}

function count(hold: Hold, m: number): void {
  if (hold.mode > 0) hold.ms[hold.mode - 1] = (hold.ms[hold.mode - 1] ?? 0) + Math.max(0, m - hold.since);
  hold.since = m;
}

/** Whether the anchor alarm is on, and by whose position. */
function alarmOf({ drag, sourceKey }: JsonRecord): [0 | 1, unknown] {
  const { anchor, alarmOff, source } = recordOf(drag);
  const isOn = Boolean(anchor) && alarmOff !== true;
  const { kind, id } = recordOf(source);
  const from = kind === undefined ? (sourceKey ?? "self") : kind === "device" ? `device:${String(id)}` : kind;
  return [isOn ? 1 : 0, from];
}
