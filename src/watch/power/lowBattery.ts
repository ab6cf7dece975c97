// Warns when a device that an anchor alarm depends on runs low: once at each level, and not again after a restart.
import { lang, t } from "../../i18n/index.ts";
import { isRecord, recordOf } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { IoContext } from "../context.ts";
import { storedJson } from "../storedJson.ts";
import { type BatteryFact, isLow, lowLevel } from "./battery.ts";

/** From this level on, or while charging, what was told of a device is forgotten. */
const RESET_PCT = 25;
const TOLD_KEY = "battery.told";

/** It runs an alarm on another position; another's alarm reads its position; it runs an alarm on its own GPS. */
const NEEDS = ["runs", "position", "gps"] as const;
export type BatteryNeed = (typeof NEEDS)[number];

/** What the crew's anchor alarms need of each device: the highest need counts. */
export function batteryNeeds(
  alarms: readonly { readonly id: string; readonly anchor: readonly string[] }[],
): ReadonlyMap<string, BatteryNeed> {
  const needs = new Map<string, BatteryNeed>();
  const need = (id: string, what: BatteryNeed) => {
    const held = needs.get(id);
    if (held === undefined || NEEDS.indexOf(what) > NEEDS.indexOf(held)) needs.set(id, what);
  };
  for (const { id, anchor } of alarms) {
    if (anchor.length > 0) need(id, anchor.includes("gps") ? "gps" : "runs");
    for (const source of anchor) if (source.startsWith("device:")) need(source.slice("device:".length), "position");
  }
  return needs;
}

export interface BatteryDevice {
  /** Empty for this device while it is in no crew. */
  readonly id: string;
  readonly need: BatteryNeed;
  readonly name: string;
  readonly battery: BatteryFact | null;
}

const lowBatteryLine = (name: string, pct: number, need: BatteryNeed): string =>
  t(`crewCore.battery.line.${need}`, { name, pct });

interface Told {
  /** The level last told. */
  readonly at: number;
  /** Its notification is showing. */
  readonly up: boolean;
}

export interface LowBatteryView {
  readonly lines: readonly string[];
}

export class LowBattery {
  private readonly told = new Map<string, Told>();
  private isLoaded = false;
  private view: LowBatteryView = { lines: [] };
  /** Its notifications are worded in this one; null before the first step. */
  private lang: string | null = null;

  /** The same view while its lines are the same. */
  step(context: IoContext, devices: readonly BatteryDevice[]): LowBatteryView {
    this.load(context);
    const isReworded = this.lang !== null && this.lang !== lang();
    this.lang = lang();
    const changes = devices.map((device) => this.judge(context, device, isReworded));
    const here = new Set(devices.map(({ id }) => id));
    for (const id of this.told.keys()) if (!here.has(id)) changes.push(this.forget(context, id));
    if (changes.includes(true)) context.kvPut(TOLD_KEY, JSON.stringify(Object.fromEntries(this.told)));

    const lines = devices.flatMap(({ name, need, battery }) =>
      battery && isLow(battery) ? [lowBatteryLine(name, battery.pct, need)] : [],
    );
    if (lines.join("\n") !== this.view.lines.join("\n")) this.view = { lines };
    return this.view;
  }

  private load(context: IoContext): void {
    if (this.isLoaded) return;
    this.isLoaded = true;
    const stored = storedJson(context, TOLD_KEY);
    for (const [id, told] of Object.entries(recordOf(stored))) {
      if (!isRecord(told) || !isFiniteNumber(told.at) || typeof told.up !== "boolean") continue;
      this.told.set(id, { at: told.at, up: told.up });
    }
  }

  /** Answers whether what was told changed. */
  private judge(context: IoContext, { id, need, name, battery }: BatteryDevice, isReworded: boolean): boolean {
    const told = this.told.get(id);
    // Of a device whose battery nobody knows, what was told stays.
    if (battery === null) return false;
    const { pct, charging } = battery;
    const level = lowLevel(battery);
    if (level > 0) {
      const isTold = told !== undefined && level >= told.at;
      if (isTold && !(isReworded && told.up)) return false;
      const title = t("crewCore.battery.title", { name, pct });
      const body = t(`crewCore.battery.body.${need}`);
      context.request({ kind: "notify", key: noticeKey(id), title, body, thread: "", quiet: true });
      if (isTold) return false;
      this.told.set(id, { at: level, up: true });
      return true;
    }
    if (!told) return false;
    if (charging || pct >= RESET_PCT) return this.forget(context, id);
    if (!told.up) return false;
    clearNotice(context, id);
    this.told.set(id, { ...told, up: false });
    return true;
  }

  private forget(context: IoContext, id: string): boolean {
    if (this.told.get(id)?.up) clearNotice(context, id);
    return this.told.delete(id);
  }
}

const noticeKey = (id: string) => `battery:${id}`;

const clearNotice = (context: IoContext, id: string) => context.request({ kind: "notify-clear", key: noticeKey(id) });
