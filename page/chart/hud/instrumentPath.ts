// Which devices the readouts come from, in words: this one, or others of the crew.
import type { CrewSources } from "../../../src/crew/crewInstrumentStore.ts";
import { t } from "../../../src/i18n/index.ts";
import type { InstrumentSnapshot } from "../../../src/nmea/reading.ts";
import { freshMsOf } from "../../../src/time/freshness.ts";
import type { PositionRef } from "../../model/position/fixCandidates.ts";

/**
 * One kind of reading and the device it comes from. A list may hold the same kind more than once.
 */
export interface PathEntry {
  readonly kind: "GPS" | "heading" | "sounder" | "wind";
  /** The crew's device that tells it; null for this one. */
  readonly source: { readonly deviceId: string; readonly name: string } | null;
}

/**
 * Three wind readings share one word, and the order here is the order of the words in the text.
 */
const READINGS = [
  ["heading", "heading"],
  ["depth", "sounder"],
  ["apparentWind", "wind"],
  ["trueWindAngle", "wind"],
  ["trueWindDirection", "wind"],
] as const;

/** What counts now. */
export function pathEntries(
  reference: PositionRef | null,
  instruments: InstrumentSnapshot,
  sources: CrewSources,
  now: number,
): PathEntry[] {
  const entries: PathEntry[] = reference ? [{ kind: "GPS", source: reference.via ?? null }] : [];
  for (const [key, kind] of READINGS) {
    const reading = instruments[key];
    // A reading exactly as old as its limit still counts; an older one is left out, and its device
    // with it.
    if (!reading || now - reading.time > freshMsOf(key, reading)) continue;
    entries.push({ kind, source: sources[key] ?? null });
  }
  return entries;
}

const wordOf = (kind: PathEntry["kind"]): string => (kind === "GPS" ? kind : t(`chrome.path.${kind}`));

/** Empty where there is nothing to say: all comes from this device's own GPS. */
export function instrumentPathText(entries: readonly PathEntry[], isCompact = false): string {
  // An empty list ends here too, as `every` is true of it.
  if (entries.every(({ kind, source }) => kind === "GPS" && source === null)) return "";
  // Grouped by device id, not by name: two devices without a name stay apart. The map keeps the
  // order in which devices first appear, and the set drops repeated kinds.
  const devices = new Map<string | null, { name: string | null; kinds: Set<PathEntry["kind"]> }>();
  for (const { kind, source } of entries) {
    const id = source?.deviceId ?? null;
    const device = devices.get(id) ?? { name: source && (source.name || t("chrome.path.crew")), kinds: new Set() };
    device.kinds.add(kind);
    devices.set(id, device);
  }
  const isInstrument = (kinds: ReadonlySet<PathEntry["kind"]>) => [...kinds].some((kind) => kind !== "GPS");
  const groups = [...devices.values()];
  const withInstruments = groups.filter(({ kinds }) => isInstrument(kinds));
  return groups
    .map((group) => {
      const { name, kinds } = group;
      // True for the one device that gives all the instruments: they are then summed up in one
      // word. With GPS from here and wind and heading from one other device, the text has two
      // groups, and the second says "instruments" instead of "heading/wind".
      const hasAll = withInstruments.length === 1 && withInstruments[0] === group;
      if (hasAll && isCompact)
        return name === null ? t("chrome.path.instrumentsHere") : t("chrome.path.viaShort", { name });
      // Summed up, a device's GPS is not named, even if it gives that as well.
      const what = hasAll ? t("chrome.path.instruments") : [...kinds].map(wordOf).join("/");
      if (name !== null) return t("chrome.path.via", { what, name });
      return hasAll && groups.length === 1 ? t("chrome.path.instrumentsThisDevice") : t("chrome.path.here", { what });
    })
    .join(" · ");
}
