// The boat's measures and how she anchors.
import { html, type TemplateResult } from "lit-html";
import { halfHullBeamM } from "../../../src/hullBeam.ts";
import { fixed, t } from "../../../src/i18n/index.ts";
import {
  ASSUMED_DRAFT_M,
  ASSUMED_LOA_M,
  type BoatParams,
  hullLoaM,
  keelDraftM,
  PARAM_META,
  type ParamGroup,
  type ParamMeta,
} from "../../../src/settings/boatParams.ts";
import { fmtLen } from "../../../src/units.ts";
import { GPS_ANTENNA_HEIGHT_MAX_M } from "../../../src/watch/anchor/hullStations.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import { type NumberSetting, type SettingSliders, settingGroup } from "./settingRows.ts";

/**
 * Sizes used while the user has given none. Keys that are absent here have no assumed value.
 */
const ASSUMED: { readonly [Key in ParamMeta["key"]]?: number } = { loa: ASSUMED_LOA_M, draft: ASSUMED_DRAFT_M };

/**
 * Steps below 1 get one decimal: 0.1 and 0.5 both give 1, a step of 1 gives 0.
 */
const decimalsOf = (step: number): 0 | 1 => (step < 1 ? 1 : 0);

/**
 * Metres go through `fmtLen`, which follows the user's unit of length; other figures keep their
 * own unit. A ratio of 5 with a step of 1 reads "5 : 1".
 */
function wordsOf({ unit, step }: ParamMeta, value: number): string {
  if (unit === "m") return fmtLen(value, decimalsOf(step));
  if (unit === "s") return t("format.sec", { n: value });
  const figure = fixed(value, decimalsOf(step));
  return unit === ":1" ? `${figure} : 1` : `${figure} ${unit}`;
}

/**
 * Turns one entry of the parameter table into what a slider needs. The entry itself serves as the
 * range, and `assumed` is left out altogether when the key has none, instead of being passed as
 * undefined.
 */
function paramSetting(meta: ParamMeta, settings: PageSettings): NumberSetting {
  const { key, label, help } = meta;
  const assumed = ASSUMED[key];
  return {
    ...{ key, label, help, range: meta, value: settings.params[key] },
    ...(assumed !== undefined && { assumed }),
    words: (value) => wordsOf(meta, value),
    set: (value) => settings.setParams({ [key]: value }),
  };
}

/**
 * Rows come in the order of `PARAM_META`, so moving an entry there moves it on the page. The alarm
 * page uses this too, for its grounding group.
 */
export const paramRows = (group: ParamGroup, settings: PageSettings, sliders: SettingSliders): unknown =>
  PARAM_META.filter((meta) => meta.group === group).map((meta) => sliders.row(paramSetting(meta, settings)));

type AntennaKey = "gpsAntennaFromBow" | "gpsAntennaStarboard" | "gpsAntennaHeight";

/**
 * The limits of the antenna's place follow the hull: from the bow up to the full length, and
 * sideways up to half the beam. Changing the length therefore changes these ranges at the next
 * draw.
 */
function antennaRows(settings: PageSettings, sliders: SettingSliders): unknown {
  const { params } = settings;
  const loa = hullLoaM(params);
  // Rounded to a tenth, the step of these sliders, so that the ends of the range fall on a step:
  // 1.94 becomes 1.9.
  const side = Math.round(halfHullBeamM(loa) * 10) / 10;
  const row = (key: AntennaKey, min: number, max: number, words = (value: number) => fmtLen(value)) =>
    sliders.row({
      ...{ key, label: t(`settings.${key}`), help: t(`settings.${key}Help`), range: { min, max, step: 0.1 } },
      ...{ value: params[key], assumed: loa / 2, words },
      set: (value) => settings.setParams({ [key]: value }),
    });
  // The sign tells the side: positive is starboard, negative is port. The word carries the side,
  // so the figure is shown without its sign: -0.5 is told as 0.5 m to port when lengths are in
  // metres.
  const sideWords = (value: number) => {
    if (value === 0) return t("settings.inMiddle");
    return t(value > 0 ? "settings.toStarboard" : "settings.toPort", { value: fmtLen(Math.abs(value)) });
  };
  return [
    row("gpsAntennaFromBow", 0, loa),
    row("gpsAntennaStarboard", -side, side, sideWords),
    row("gpsAntennaHeight", 0, GPS_ANTENNA_HEIGHT_MAX_M),
  ];
}

/** This device may not edit the measures of a crew's vessel. */
function isLocked({ vessels }: PageSettings): boolean {
  // Having no active vessel locks the measures too, as there is nothing they could belong to. That
  // test also comes first because the second one needs the vessel's id.
  return vessels.active === undefined || vessels.locked(vessels.active.id);
}

/** `corrections`: what sets the correction of the chart's depths follows it. */
export function boatPage(
  settings: PageSettings,
  sliders: SettingSliders,
  corrections: readonly HTMLElement[],
): TemplateResult {
  const locked = isLocked(settings);
  // The two reasons for a lock have different words: a vessel that is locked, or no vessel at all.
  // The text is worked out in either case and hidden while the page is open to changes.
  const why = t(settings.vessels.active ? "settings.locked" : "settings.noVessel");
  // The lock covers the boat's measures and the antenna. The calibration group is given no lock,
  // so it stays usable on a device that may not edit the vessel.
  return html`
    <p class="qm-line" ?hidden=${!locked}>${why}</p>
    ${settingGroup(null, paramRows("Boat", settings, sliders), locked)}
    ${settingGroup(t("settings.antenna"), antennaRows(settings, sliders), locked)}
    ${settingGroup(t("settings.group.calibration"), [paramRows("Calibration", settings, sliders), corrections])}
  `;
}

/**
 * `sound` is drawn as handed in, in a group of its own below the sliders.
 */
export const anchoringPage = (settings: PageSettings, sliders: SettingSliders, sound: unknown): TemplateResult =>
  html`${settingGroup(null, paramRows("Anchoring", settings, sliders))} ${settingGroup(null, sound)}`;

export const boatSummary = ({ params }: { readonly params: BoatParams }): string =>
  `${fmtLen(hullLoaM(params))} · ${t("settings.draft")} ${fmtLen(keelDraftM(params))}`;

/**
 * Whole scopes are told without a decimal: 5 gives "5 : 1", 4.5 gives "4.5 : 1".
 */
export const anchoringSummary = ({ params }: { readonly params: BoatParams }): string =>
  `${t("settings.scope")} ${fixed(params.scope, Number.isInteger(params.scope) ? 0 : 1)} : 1`;
