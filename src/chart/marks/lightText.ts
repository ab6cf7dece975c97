// What a chart writes beside a light: its characteristic, colours, period, height and range.
import { isMeasured, type Properties } from "../../data/features/feature.ts";
import { round } from "../../numbers.ts";
import { M_PER_FT } from "../../units.ts";
import { oneOf } from "./buoyBeaconId.ts";

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");
const number = (value: number): string => String(round(value, 1));
const measure = (value: unknown, unit: string): string => (isMeasured(value) ? `${number(value)}${unit}` : "");
const joined = (separator: string, ...parts: readonly string[]): string =>
  parts.filter((part) => part !== "").join(separator);

/** "Fl(2)R.10s12m5M", or with lengths in feet "Fl(2) R 10s 39ft 5M". */
export function lightText(light: Properties, unit: "m" | "ft"): string {
  const description = textOf(light.ldesc);
  if (!textOf(light.lch) && !textOf(light.lcol)) return description;
  const height = heightText(light.lh, unit);
  // Several lights described together.
  if (description.includes(";")) return joined(" ", description, height);
  const codes = textOf(light.lcol)
    .split(",")
    .filter((code) => code !== "");
  const colours = codes.length === 1 && codes[0] === "W" ? "" : codes.join("");
  const character = textOf(light.lch).replace(/\(1\)$/, "");
  const period = measure(light.lp, "s");
  const range = rangeText(light);
  if (unit === "ft") return joined(" ", character, colours, period, height, range);
  const begun = character && colours && !character.endsWith(")") ? `${character}.${colours}` : character + colours;
  const rest = period + height + range;
  return rest && /[a-z]$/i.test(begun) ? `${begun}.${rest}` : begun + rest;
}

function heightText(height: unknown, unit: "m" | "ft"): string {
  if (!isMeasured(height)) return "";
  return unit === "m" ? measure(height, "m") : `${Math.round(height / M_PER_FT)}ft`;
}

function rangeText({ lr, lrm }: Properties): string {
  if (!isMeasured(lr)) return "";
  return isMeasured(lrm) && lrm < lr ? `${number(lr)}-${number(lrm)}M` : `${number(lr)}M`;
}

const LIGHT_COLOURS = ["W", "R", "G", "Y", "Bu", "Or", "Vi", "Am"] as const;
export type LightColour = (typeof LIGHT_COLOURS)[number];
export const lightColour = (code: unknown): LightColour | null => oneOf(LIGHT_COLOURS, code);

/** The colours in a description such as "Fl(2) WRG 10s", with commas between them; nothing where it names none. */
export function lightColoursOf(text: string): string | undefined {
  const words = text.slice(0, 200).split(/\s+/);
  const end = words.findIndex((word) => /^\d/.test(word));
  const parts = words
    .slice(0, end < 0 ? undefined : end)
    .join(".")
    .split(".");
  const codes = parts.flatMap((part) => {
    const rest = part.replace(/^(?:[A-Za-z]+\([^)]*\))+/, "");
    return /^(?:Bu|Or|Vi|Am|[WRGY])+$/.test(rest) ? (rest.match(/Bu|Or|Vi|Am|[WRGY]/g) ?? []) : [];
  });
  return codes.length > 0 ? [...new Set(codes)].join(",") : undefined;
}

export type FlareColour = "y" | "r" | "g" | "m";

/** The colour that a light is drawn in: several colours, or a rare one, are magenta. */
export function flareColour(colours: unknown): FlareColour {
  const codes = new Set(textOf(colours).split(","));
  codes.delete("");
  if (codes.size > 1) return "m";
  const [code] = codes;
  if (code === "R") return "r";
  if (code === "G") return "g";
  return code === undefined || code === "W" || code === "Y" || code === "Am" || code === "Or" ? "y" : "m";
}
