// One charted feature in words: for the card of a tapped spot, and in a line.
import { featureObject } from "../../../src/data/charts/chartedObjects.ts";
import { HAZARD_CLASSES } from "../../../src/data/features/chartedHazards.ts";
import type { Properties } from "../../../src/data/features/feature.ts";
import { t } from "../../../src/i18n/index.ts";
import type { SpotFeature } from "../../model/spot/spotStatus.ts";
import { descriptionRows, featureTitle, isNotMaintained, lightOf } from "./featureRows.ts";

/** On the bottom, or in the ground: an anchor would catch them, or has no business there. */
const WARNS: ReadonlySet<unknown> = new Set([
  "cable",
  "cable_area",
  "pipeline",
  "pipeline_area",
  "foul_ground",
  "dump_ground",
  "military",
]);

const textOf = (value: unknown): string => (typeof value === "string" ? value.trim() : "");

export const isHazardFeature = ({ cls, cat }: Properties): boolean =>
  (typeof cls === "string" && HAZARD_CLASSES.has(cls)) ||
  ((cls === "buoy" || cls === "beacon") && cat === "isolated_danger");

export function featureCard(properties: Properties, sources: ReadonlyMap<string, string>): SpotFeature {
  const isHazard = isHazardFeature(properties);
  const { kind, category } = featureTitle(properties, isHazard);
  const name = textOf(properties.name);
  const light = lightOf(properties);
  const isNoAnchoring = Boolean(properties.noAnchor);
  const lineKind = light && properties.cls !== "light" ? t("map.withLight", { kind, light }) : kind;
  const line = joined([lineKind, isNoAnchoring ? t("map.noAnchoring") : "", name]);
  const restriction = isNoAnchoring ? "" : textOf(properties.restrn);
  return {
    icon: textOf(properties._icon) || null,
    name,
    title: category ? `${kind} · ${category}` : kind,
    isNoAnchoring,
    isHazard,
    rows: descriptionRows(properties),
    info: textOf(properties.inf),
    source: sources.get(textOf(properties.src)) ?? "",
    line,
    alert: isNoAnchoring || restriction || WARNS.has(properties.cls) ? joined([line, restriction]) : null,
    object: featureObject(properties),
    notMaintained: properties.cls === "dredged" && isNotMaintained(properties),
  };
}

const joined = (parts: readonly string[]): string => parts.filter((part) => part !== "").join(" · ");

/** More would push the depth out of sight; the rest stands with all that is known. */
const MOST_LINES = 3;

/** What is charted at a spot in a few lines. What warns is never left out: areas lie behind many marks. */
export function featureLines(features: readonly SpotFeature[]): {
  readonly alerts: readonly string[];
  readonly lines: readonly string[];
} {
  const alerts = new Set(features.flatMap(({ alert }) => alert ?? []));
  const lines = new Set(features.flatMap(({ alert, line }) => (alert === null ? [line] : [])));
  return { alerts: [...alerts], lines: [...lines].slice(0, MOST_LINES) };
}
