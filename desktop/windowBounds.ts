// The window's place, kept between runs and checked against the displays that are there.
import { isRecord } from "../src/json.ts";
import { isFiniteNumber } from "../src/numbers.ts";
import { keep, readKept } from "./keptJson.ts";
import type { Display, WindowBounds, WindowPlace } from "./shell/desktopShell.ts";

/**
 * Also stands in for the primary display when the list is empty.
 */
const USUAL = { width: 1280, height: 800 };
const LEAST = { width: 400, height: 300 };

/** `displays`: the primary one first. */
export function loadBounds(file: string, displays: readonly Display[]): WindowPlace {
  const kept = readBounds(file);
  // Any overlap is enough, even a narrow strip. A window kept from a display that is gone falls
  // through to the usual size, without a position.
  if (kept && displays.some((display) => overlaps(kept, display))) return kept;
  const [primary = USUAL] = displays;
  return { width: Math.min(USUAL.width, primary.width), height: Math.min(USUAL.height, primary.height) };
}

export function saveBounds(file: string, { x, y, width, height, maximised }: WindowBounds): void {
  // The file spells the key `maximized`, and `readBounds` must read that same spelling.
  keep(file, { x, y, width, height, maximized: maximised });
}

function readBounds(file: string): WindowBounds | undefined {
  const record = readKept(file);
  if (!isRecord(record)) return undefined;
  const { x, y, width, height, maximized } = record;
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(width) || !isFiniteNumber(height)) return undefined;
  if (width < LEAST.width || height < LEAST.height) return undefined;
  return { x, y, width, height, maximised: maximized === true };
}

/**
 * Edges that merely touch do not count: a window at x 1920 is off a display that spans 0 to 1920.
 */
const overlaps = (a: Display, b: Display) =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
