// Finds pages of the application that ended without a farewell: they crashed, or the device closed them.
import { isRecord, parseJson } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { logAlarmRow } from "../../../storage/alarmLog/alarmLog.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { timeId } from "../../run/timeId.ts";

const KEY = "quillomarn:open-pages";
const LOCK = "quillomarn-open-page-";

function readOpen(): Map<string, number> {
  const kept = parseJson(deviceTexts.getItem(KEY));
  const pairs = isRecord(kept) ? Object.entries(kept) : [];
  return new Map(pairs.filter((pair): pair is [string, number] => isFiniteNumber(pair[1])));
}

function change(act: (open: Map<string, number>) => void): void {
  const open = readOpen();
  act(open);
  deviceTexts.setItem(KEY, JSON.stringify(Object.fromEntries(open)));
}

/** Every living page holds a lock under its name: what is noted and holds none was lost. */
export async function noticeLostPages(): Promise<void> {
  if (!("locks" in navigator)) return;
  const own = timeId();
  void navigator.locks.request(LOCK + own, () => new Promise(() => {})).catch(() => {});
  const here = () => change((open) => open.set(own, Date.now()));
  addEventListener("pagehide", () => change((open) => open.delete(own)));
  // A page that Back brings to life again.
  addEventListener("pageshow", ({ persisted }) => persisted && here());
  here();
  const { held = [] } = await navigator.locks.query();
  const living = new Set(held.map(({ name }) => name));
  const lost = [...readOpen()].filter(([id]) => id !== own && !living.has(LOCK + id));
  if (lost.length === 0) return;
  change((open) => {
    for (const [id] of lost) open.delete(id);
  });
  for (const [, openedAt] of lost) logAlarmRow("page-lost", "web", { openedAt });
}
