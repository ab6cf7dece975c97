/*
 * Follows a place's name from its folding into Latin letters through wording and layout to the
 * painted picture, and checks that a picture's name can be read back. The bank is parsed once from
 * the stored glyph file and shared, so a damaged file stops everything before the first test. The
 * language is shared state too, and is put back after each test. Painting goes to a plain object
 * that counts fills, so no real canvas is needed.
 */
import { readFileSync } from "node:fs";
import { afterEach, expect, it } from "vitest";
import { setLang } from "../../i18n/index.ts";
import { chartPlaceName, type WordingMode } from "./chartPlaceName.ts";
import { parseGlyphBank } from "./glyphBank.ts";
import { letteringImageName, letteringKey, parseLetteringImage, parseSoundingImage } from "./letteringImage.ts";
import { layoutLettering, letteringBounds } from "./letteringLayout.ts";
import { greekToLatin, letteringText } from "./letteringText.ts";
import { layoutNameLettering } from "./nameStyles.ts";
import { drawLettering } from "./paintLettering.ts";

const bank = parseGlyphBank(
  JSON.parse(readFileSync(new URL("../../../storage/lettering/glyphs.json", import.meta.url), "utf8")),
);

afterEach(() => setLang("en"));

// Accents such as those of ï or ź split off by decomposition, while Ł, ß, Æ, ø and ð have none to
// split and need the table. The curly ’ is in no rule and stays, unlike ‘.
it.each([
  ["Saïda  Bay", "Saida Bay"],
  ["Łódź", "Lodz"],
  ["Straße", "Strasse"],
  ["O‘ahu", "O'ahu"],
  ["O’ahu", "O’ahu"],
  ["Ærøskøbing", "AEroskobing"],
  ["Þórshöfn á Seyðisfjörður", "Thorshofn a Seydisfjordur"],
])("%s is lettered %s", (given, folded) => expect(letteringText(given)).toBe(folded));

// In "Ναυπλίου" the "αυ" stands before π and so becomes "af", while "ου" becomes "ou".
it.each([
  ["ΑΙΓΙΝΑ", "AIGINA"],
  ["Μπούρτζι του Ναυπλίου", "Bourtzi tou Nafpliou"],
])("%s reads %s", (given, latin) => expect(greekToLatin(given)).toBe(latin));

it.each<[string, string, string, WordingMode?]>([
  ["Hollin Island", "island", "Hollin I."],
  ["Hollin Island", "island", "Hollin", "bare"],
  ["Hollin Island", "island", "Hollin Island", "title"],
  ["Skerrow", "island", "Skerrow I."],
  ["Gull Rocks", "reef", "Gull Rks"],
  ["The Ledge", "shoal", "The Ledge"],
  ["Punta de la Rosa", "cape", "Rosa P^t"],
  ["Ebeltoft Vig", "bay", "Ebeltoft Bay"],
  ["Κόλπος Καλαμάτας", "gulf", "Gulf of Kalamata"],
  ["Άγιος Νικόλαος", "settlement", "St Nikolaos"],
  // Only towns given in Greek letters lose their old ending.
  ["Ναύπλιον", "settlement", "Nafpli"],
  ["Asunción", "settlement", "Asuncion"],
])("%s (%s) is charted as %s", (name, cls, worded, mode) => expect(chartPlaceName(name, cls, mode)).toBe(worded));

it("those who read another language see English names as they are", () => {
  setLang("de");
  expect(chartPlaceName("Hollin Island", "island")).toBe("Hollin Island");
});

it("a raised letter stands apart from its neighbours, without kerning", () => {
  const style = { face: "italic", cap: 10, track: 0.2 } as const;
  const [p, t] = layoutLettering(bank, "P^t", style).glyphs;
  // The style's track of 0.2 capitals is dropped here as well: only the fixed gap of 0.03 is
  // added.
  expect(t?.x).toBeCloseTo((p?.glyph.advance ?? 0) + 0.03 * bank.cap);
  expect(t?.dy).toBeLessThan(0);
});

// With nothing to draw, the bounds fall back to a box one capital wide and high, with the same
// padding on all sides, hence a square.
it("letters that the bank lacks take the room of one capital", () => {
  const layout = layoutLettering(bank, "漢字", { face: "roman", cap: 10, track: 0 });
  expect(layout.glyphs).toEqual([]);
  const { w, h } = letteringBounds(bank, layout, 10);
  expect(w).toBeCloseTo(h);
});

it("no name is wider than the chart bears, and one that became too small is known", () => {
  // Rank 0 starts at 12 pixels or more, times 1.05 for an ocean, so only the shrinking to fit can
  // bring it below the legible 5.5.
  const name = "The Most Northern and by Far the Longest Name of All the Seas That Anybody Ever Sailed";
  const { w, isLegible } = layoutNameLettering(bank, { name, cls: "ocean", rank: 0 }, 6);
  expect(w).toBeLessThanOrEqual(420);
  expect(isLegible).toBe(false);
});

it("a picture's name gives back what it was made from; any other name is none", () => {
  // The text holds both the separator "~" and the escape sign "%", to show that neither breaks the
  // reading.
  const key = { text: "St ~ %", style: { face: "sloped", bold: true, cap: 9.5, track: 0.1 }, lane: "water" } as const;
  expect(parseLetteringImage(letteringImageName("night", letteringKey(key)))).toEqual({ ...key, theme: "night" });
  // In turn: a broken escape, an empty record without a style, and a depth with two decimals.
  for (const name of ["lettering-day~%", "lettering-day~%7B%7D", "snd-day-3.25"]) {
    expect(parseLetteringImage(name) ?? parseSoundingImage(name)).toBeNull();
  }
  expect(parseSoundingImage("snd-day--0.6")).toEqual({ theme: "day", depth: "-0.6" });
});

it.each([
  [0.15, 1],
  [0.9, 2],
])("words spaced by %d capitals stand in %i strips, through which no line of the chart runs", (track, count) => {
  let [depth, strips] = [0, 0];
  const nothing = () => {};
  const context = {
    ...{ fillStyle: "", strokeStyle: "", lineWidth: 0, lineJoin: "round" as const },
    ...{ transform: nothing, beginPath: nothing, closePath: nothing, moveTo: nothing, lineTo: nothing },
    ...{ quadraticCurveTo: nothing, stroke: nothing },
    save: () => {
      depth += 1;
    },
    restore: () => {
      depth -= 1;
    },
    // Letters are drawn within their own transform.
    fill: () => {
      if (depth === 0) strips += 1;
    },
  };
  const picture = { text: "CORRIE SEA", style: { face: "sloped", cap: 12, track }, ink: "ink", halo: "paper" } as const;
  drawLettering(bank, picture, 1, () => context);
  expect(strips).toBe(count);
});
