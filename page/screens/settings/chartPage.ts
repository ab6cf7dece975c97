// How the chart is drawn: its look, the shade of its land, and its depth lines.
import { html, type TemplateResult } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { ContourPrefs, PagePrefs } from "../../../src/settings/pagePrefs.ts";
import { shallowWaterM } from "../../../src/settings/shallowWater.ts";
import { fmtLen } from "../../../src/units.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import { checkRow, choiceRow, type SettingSliders, settingGroup } from "./settingRows.ts";

const LOOKS = ["traditional", "standard"] as const;
/** Those that have something to show; the kinds of places have a page of their own. */
const SWITCHED = ["heat", "seamarks", "posts", "marks", "ais", "wind", "radar"] as const;
/**
 * What the imagery may cover; the chosen value is stored as `basemap`.
 */
const IMAGERY = ["none", "land", "all"] as const;
const SHADE = { min: 0, max: 100, step: 5 } as const;
const INTERVAL_M = { min: 1, max: 20, step: 1 } as const;
/**
 * Used in the standard look while the user has chosen no interval.
 */
const STANDARD_INTERVAL_M = 5;
/** 0: all of them. */
const DEEPEST_M = { min: 0, max: 200, step: 5 } as const;
const SHALLOW_M = { min: 1, max: 20, step: 0.5 } as const;

/** Each look has depth lines of its own: both are read and written here as one. */
function linesOf({ chartLook, traditionalContours, layers, contourInterval, contourMaxDepth }: PagePrefs) {
  // The traditional look keeps its lines as one record, which is returned as it is. The standard
  // look has them spread over a layer switch and two numbers, gathered below into the same shape.
  if (chartLook === "traditional") return traditionalContours;
  return {
    on: layers.contours !== false,
    interval: contourInterval ?? STANDARD_INTERVAL_M,
    deepest: contourMaxDepth ?? 0,
  };
}

/**
 * The counterpart of `linesOf`: changes one or more parts of the current look's lines and writes
 * the whole record back. The lines of the other look stay untouched.
 */
function setLines(settings: PageSettings, change: Partial<ContourPrefs>): void {
  const { prefs } = settings;
  // Read from the settings at the time of the call, not from what was drawn. Setting an interval
  // of 20 and then a depth of 50 therefore keeps the 20.
  const lines = { ...linesOf(prefs), ...change };
  const { chartLook, layers } = prefs;
  if (chartLook === "traditional") {
    settings.setPrefs({ traditionalContours: lines });
  } else {
    const { on, interval, deepest } = lines;
    // The last record holds where official charts are in view.
    const standard = { contourInterval: interval, contourMaxDepth: deepest, standardCharted: lines };
    // The layers are copied first, because the switch for the lines shares its record with the
    // other layers.
    settings.setPrefs({ layers: { ...layers, contours: on }, ...standard });
  }
}

export function chartPage(settings: PageSettings, sliders: SettingSliders): TemplateResult {
  const { asCharted, basemap, chartLook, landShade, layers, rulesButton, traditionalParts } = settings.prefs;
  // A layer without an entry counts as shown; only an explicit false switches it off. Each switch
  // writes a copy of all layers with its own entry replaced.
  const switches = SWITCHED.map((layer) =>
    checkRow(t(`settings.layer.${layer}`), layers[layer] !== false, (on) =>
      settings.setPrefs({ layers: { ...layers, [layer]: on } }),
    ),
  );
  const imagery = IMAGERY.map((value) => ({ value, words: t(`settings.imagery.${value}`) }));
  const looks = LOOKS.map((value) => ({ value, words: t(`settings.chartLook.${value}`) }));
  // Lines of the look that is chosen now, so the two sliders and the check box below show other
  // values after the look changes.
  const lines = linesOf(settings.prefs);
  const shade = sliders.row({
    ...{ key: "landShade", label: t("settings.landShade"), help: t("settings.landShadeHelp") },
    ...{ range: SHADE, value: landShade },
    words: (level) => `${level} %`,
    set: (level) => settings.setPrefs({ landShade: level }),
  });
  // The sliders work in metres throughout; `fmtLen` turns them into the user's unit for the words
  // alone.
  const interval = sliders.row({
    ...{ key: "contourInterval", label: t("settings.depthLineEvery"), range: INTERVAL_M, value: lines.interval },
    words: (metres) => fmtLen(metres, 0),
    set: (metres) => setLines(settings, { interval: metres }),
  });
  const deepest = sliders.row({
    ...{ key: "deepest", label: t("settings.deepest"), range: DEEPEST_M, value: lines.deepest },
    // Zero is the lowest step and sets no limit, so it is told as a word and not as a depth of
    // nothing.
    words: (metres) => (metres === 0 ? t("settings.deepestAll") : fmtLen(metres, 0)),
    set: (metres) => setLines(settings, { deepest: metres }),
  });
  const { params, prefs } = settings;
  // While the user has chosen no depth, the value is null and the slider is given the depth worked
  // out from the boat as its assumed one. Moving the slider stores a choice of the user's own.
  const shallow = sliders.row({
    ...{ key: "shallowDepth", label: t("settings.shallowDepth"), help: t("settings.shallowDepthHelp") },
    ...{ range: SHALLOW_M, value: prefs.shallowDepth ?? null, assumed: shallowWaterM(params, prefs) },
    words: (metres) => fmtLen(metres),
    set: (metres) => settings.setPrefs({ shallowDepth: metres }),
  });
  // Parts that do not fit the current choice are hidden and not left out: the shade and the rose
  // outside the traditional look, and the two line sliders while lines are off. Their settings are
  // kept meanwhile.
  return html`
    ${choiceRow(t("settings.chartLook"), looks, chartLook, (look) => settings.setPrefs({ chartLook: look }))}
    <div ?hidden=${chartLook !== "traditional"}>
      ${shade}
      ${checkRow(t("settings.roseAndTitle"), traditionalParts, (on) => settings.setPrefs({ traditionalParts: on }))}
    </div>
    ${choiceRow(t("settings.imagery"), imagery, basemap, (cover) => settings.setPrefs({ basemap: cover }))}
    ${settingGroup(t("settings.layers"), [
      switches,
      html`<p class="qm-hint" ?hidden=${layers.ais !== false}>${t("settings.layer.aisOff")}</p>`,
    ])}
    ${checkRow(t("settings.rulesButton"), rulesButton, (on) => settings.setPrefs({ rulesButton: on }))}
    ${checkRow(t("settings.asCharted"), asCharted, (on) => settings.setPrefs({ asCharted: on }))}
    ${shallow}
    ${settingGroup(t("settings.depthLines"), [
      checkRow(t("settings.depthLinesShow"), lines.on, (on) => setLines(settings, { on })),
      html`<div ?hidden=${!lines.on}>${interval} ${deepest}</div>`,
    ])}
  `;
}

export const chartSummary = ({ prefs }: PageSettings): string => t(`settings.chartLook.${prefs.chartLook}`);
