// The room that a charted mark takes on the screen.
import type { Properties } from "../../data/features/feature.ts";
import { isPositiveNumber } from "../../numbers.ts";

export interface CollisionBox {
  readonly hw: number;
  readonly hh: number;
  /** From the mark's point down to the box's middle. */
  readonly dy: number;
}

const HALF_ICON = 12;
/** Their foot, not their middle, stands at the point. */
const RISES = [
  ["beacon", -9],
  ["buoy", -8],
  ["landmark-", -9],
] as const;

const text = (value: unknown): string => (typeof value === "string" ? value : "");

export function markCollisionBox({ cls, vais, _icon, _flare, _wpx0 }: Properties, zoom: number): CollisionBox {
  if (text(cls) === "") return { hw: 6, hh: 6, dy: 0 };
  if (isPositiveNumber(_wpx0)) {
    const half = Math.max(3, _wpx0 * 2 ** (zoom - 1)) + 2;
    return { hw: half, hh: half, dy: 0 };
  }
  const icon = text(_icon) || text(cls);
  const rise = vais ? 0 : (RISES.find(([part]) => icon.includes(part))?.[1] ?? 0);
  const top = _flare ? Math.min(rise - HALF_ICON, -HALF_ICON) : rise - HALF_ICON;
  const bottom = _flare ? Math.max(rise + HALF_ICON, HALF_ICON) : rise + HALF_ICON;
  return { hw: HALF_ICON + 1, hh: (bottom - top) / 2 + 1, dy: (top + bottom) / 2 };
}
