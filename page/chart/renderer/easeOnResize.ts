// A camera movement reaches its place at its time though the window changes its size meanwhile.
import type { EaseToOptions, FlyToOptions, Map as MapRenderer } from "maplibre-gl";
import { insideOf } from "./rendererInside.ts";

interface RunningEase {
  readonly options: EaseToOptions;
  readonly eventData: unknown;
  /** The renderer's own record of it. */
  readonly inner: object;
  readonly endsAtMs: number;
}

/**
 * Replaces both methods on this one map and answers false, changing nothing, where either is not
 * there. Each wrapper calls the renderer first and records afterwards, since the record is read
 * from what that call left behind.
 */
export function continueEases(map: MapRenderer): boolean {
  const inside = insideOf(map);
  if (typeof map.easeTo !== "function" || typeof map.flyTo !== "function") return false;
  const { easeTo, flyTo } = map;
  let count = 0;
  let running: RunningEase | null = null;
  const nextId = () => `qm-ease-${++count}`;

  const record = (options: EaseToOptions, eventData: unknown) => {
    const { _easeOptions: inner, _easeStart: start } = inside;
    // A movement that ended at once leaves nothing to continue, and clears what an earlier one
    // recorded.
    const isRunning = map.isEasing() && inner?.duration !== undefined && start !== undefined;
    running = isRunning ? { options, eventData, inner, endsAtMs: start + (inner.duration ?? 0) } : null;
  };

  map.easeTo = (options, eventData) => {
    const named = { ...options, easeId: options.easeId ?? nextId() };
    easeTo.call(map, named, eventData);
    const turns = named.around !== undefined || named.offset !== undefined;
    // Without a centre of its own the movement holds the present one, which is therefore recorded.
    // Turning about another point shifts the centre, so there it stays open.
    const center = named.center ?? (turns ? undefined : map.getCenter());
    record(withoutGaps({ ...named, center }), eventData);
    return map;
  };
  map.flyTo = (options: FlyToOptions, eventData) => {
    flyTo.call(map, options, eventData);
    const { center = map.getCenter(), zoom, bearing, padding, offset, essential } = options;
    record(withoutGaps({ center, zoom, bearing, padding, offset, essential, easeId: nextId() }), eventData);
    return map;
  };
  map.on("resize", () => {
    // Compared by identity: a movement that did not come through these wrappers has another record
    // and is left alone.
    if (!running || !map.isEasing() || inside._easeOptions !== running.inner) return;
    const { options, eventData, endsAtMs } = running;
    // Started at 1000 ms for 500 ms and resized at 1200, it gets the remaining 300. This calls the
    // wrapper, so a further resize finds a fresh record with the same `easeId`.
    map.easeTo({ ...options, duration: Math.max(0, endsAtMs - performance.now()) }, eventData);
  });
  return true;
}

/** The renderer takes a field that is there for one that is given. */
function withoutGaps(
  options: { readonly [Key in keyof EaseToOptions]?: EaseToOptions[Key] | undefined },
): EaseToOptions {
  return Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined));
}
