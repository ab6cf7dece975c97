/*
 * Checks how a key becomes words: the language is chosen from a tag, the text is looked up with
 * English as the fallback, a plural form is picked, and the values are filled in. The shown
 * language and the voice are module state in index.ts, so tests set them first and then read them
 * back through `t`, `say`, `lang` or `voiceTag`. Some tests call `setLang` with a small table of
 * their own, while others go through `useCoreLang` and `useVoiceLang` with a device's tag.
 */
import { afterEach, expect, test } from "vitest";
import { useCoreLang, useVoiceLang } from "./coreLangs.ts";
import {
  andList,
  colon,
  fill,
  fixed,
  lang,
  num,
  say,
  setLang,
  setVoice,
  t,
  unfilled,
  voiceLang,
  voiceTag,
  wordsOf,
} from "./index.ts";
import { langOf } from "./languages.ts";
import { pluralForm } from "./plural.ts";
import { pseudo } from "./pseudo.ts";

// The language and the voice outlive a test, so without this reset a later test that expects
// English would depend on which one ran before it.
afterEach(() => {
  useVoiceLang(null);
  setLang("en");
  // Called without a tag, this clears the remembered voice tag as well as the voice, so `voiceTag`
  // goes back to following the shown language.
  setVoice(null);
});

test("plural forms follow each language's rule", () => {
  // The numbers sit on the edges of the rules. Croatian goes by the last digits, so 21 is `one`
  // but 11 and 111 are `other`, and for a fraction by its decimals: 1.1 is `one`, 2.3 is `few`.
  // Polish puts 21 under `many`. French counts 0 and 1.5 as `one`, and a whole million as `many`.
  // NaN matters because `read` passes it when a plural text gets no numeric `n`; it must give
  // `other`.
  const cases = {
    en: { one: [1, -1], other: [0, 1.5, 21, Number.NaN, Number.POSITIVE_INFINITY] },
    fr: { one: [0, 1, 1.5], many: [1e6], other: [2, 1.5e6 + 0.5] },
    es: { one: [1], many: [1e6, 3e6], other: [0, 1.5, 1_500_000] },
    it: { one: [1], many: [2e6], other: [0, 1.5] },
    da: { one: [1, 0.5, 1.2], other: [0, 2, 2.5] },
    nb: { one: [1, -1], other: [1.2] },
    hr: { one: [1, 21, 1.1], few: [2, 24, 2.3], other: [5, 11, 12, 111, 0.5] },
    pl: { one: [1], few: [2, 22], many: [0, 5, 12, 21, 112], other: [1.5] },
  } as const;
  for (const [language, forms] of Object.entries(cases)) {
    for (const [form, numbers] of Object.entries(forms)) {
      // The language and the number are compared along with the form, so a failure shows which
      // case broke.
      for (const n of numbers)
        expect([language, n, pluralForm(language as keyof typeof cases, n)]).toEqual([language, n, form]);
    }
  }
});

test("French has a space before its colon", () => {
  // No table is given, so texts would fall back to English, yet the colon still follows the
  // language. The no-break space keeps it on the same line as the word before it.
  setLang("fr");
  expect(`Inviter${colon()}Pell`).toBe("Inviter\u00a0: Pell");
  setLang("es");
  expect(`Invitar${colon()}Pell`).toBe("Invitar: Pell");
});

test("tags name a language", () => {
  // Case, an underscore, a leading space and the region make no difference, and both `no` and `nn`
  // lead to `nb`. `constructor` must give null: a plain property lookup would find the function
  // that objects inherit.
  const cases = {
    "nn-NO": "nb",
    EN_gb: "en",
    " pt-BR": "pt",
    "de-AT": "de",
    no: "nb",
    xx: "xx",
    ja: null,
    constructor: null,
    "": null,
  };
  for (const [tag, language] of Object.entries(cases)) expect(langOf(tag)).toBe(language);
  // Object keys are strings, so a missing tag can't be a row in the table above.
  expect(langOf(undefined)).toBeNull();
});

test("values fill placeholders once, and as they stand", () => {
  // The value of `a` looks like a placeholder and holds `$&`, which a replacement string would
  // expand. It comes out untouched because `fill` replaces through a function and goes over the
  // text once. The number 2.5 gets the German comma, and `{c}` stays because it has no value.
  expect(fill("{a} {b} {c}", { a: "{b} $&", b: 2.5 }, "de")).toBe("{b} $& 2,5 {c}");
  // `Object.hasOwn` keeps the inherited `constructor` from being taken for a value.
  expect(fill("{constructor}", {})).toBe("{constructor}");
  // Without values `fill` returns the text at once, which leaves `{app}` for whoever fills it
  // later.
  expect(unfilled("core.lost.open")).toBe("Not watching: open {app}");
});

test("a key without a text is shown itself, also one that every object has", () => {
  expect(wordsOf("core.nowhere")).toBe("core.nowhere");
  // The lookup takes own properties alone. An inherited `toString` is a function, not a string,
  // and `read` would handle it as a plural message.
  expect(wordsOf("toString")).toBe("toString");
});

test("the shown language gives the words, the plural form and the decimal mark", () => {
  // The table holds a single key, so the next lines show a translated text and a fallback side by
  // side.
  setLang("fr", { "crewCore.chat.photos": { one: "{n} photo", other: "{n} photos" } });
  // 1.5 is `one` in French, hence "photo" without an s; in English it would be `other`.
  expect(t("crewCore.chat.photos", { n: 1.5 })).toBe("1,5 photo");
  expect(t("core.openChart")).toBe("Open chart");
  // `num` and `fixed` use the shown language without looking up a text: `toFixed` makes "1.00" of
  // 1, and the point then becomes a comma.
  expect([num(-2.5), fixed(1, 2)]).toEqual(["-2,5", "1,00"]);
});

test("an English text among translated ones takes the English plural form", () => {
  // The empty table sends each key to the English text. Croatian counts 21 as `one`, so choosing
  // the form by the shown language would give the English singular.
  setLang("hr", {});
  expect(t("chart.signOut.unsentLost", { n: 21 })).toBe("21 messages not sent yet will be lost.");
});

test("lists are joined as a sentence has them", () => {
  // Below two items `andList` returns the last one, or an empty string for an empty list. From two
  // on, it joins the items before the last with commas and hands both parts to the text
  // `core.list.and`. The index that `map` also passes is ignored.
  expect([[], ["a"], ["a", "b"], ["a", "b", "c"]].map(andList)).toEqual(["", "a", "a and b", "a, b and c"]);
});

test("the pseudo-language keeps placeholders and grows by the text's length", () => {
  // The placeholder must keep its exact name, or `fill` could not match it. The five letters
  // around it gain two dots, a single letter gains one, and the seven of "Silence" below gain
  // three.
  expect(pseudo("ab {name} cde")).toBe("[áb {name} çdé··]");
  expect(pseudo("a")).toBe("[á·]");
  useCoreLang("xx");
  expect(t("core.silence")).toBe("[Šíléñçé···]");
  // No voice speaks `xx`, so the tag given for speech is the English one.
  expect(voiceTag()).toBe("en");
});

test("a tag's language words the alarm, the lines around a value, and counts", () => {
  // The German wind line puts the seconds before the name, which works because placeholders are
  // matched by name and not by position. With 21 messages Croatian needs its singular, "nova
  // poruka", where the others take a plural. `ja` has no words here and comes after Croatian, so
  // it also shows that an unknown tag returns to English instead of keeping the previous language.
  const cases = [
    ["nn-NO", "ANKERET SLEPER", "ingen vind fra Mast på 42 s", "21 nye meldinger"],
    ["pt-BR", "ÂNCORA A GARRAR", "sem vento de Mast há 42 s", "21 mensagens novas"],
    ["de-AT", "ANKER SLIPPT", "seit 42 s kein Wind von Mast", "21 neue Nachrichten"],
    ["hr", "SIDRO NE DRŽI", "nema vjetra s izvora Mast već 42 s", "21 nova poruka"],
    ["ja", "DRAGGING ANCHOR", "no wind from Mast for 42 s", "21 new messages"],
  ] as const;
  for (const [tag, title, wind, messages] of cases) {
    useCoreLang(tag);
    expect(t("core.dragTitle")).toBe(title);
    expect(t("instruments.windNoneFrom", { name: "Mast", s: 42 })).toBe(wind);
    expect(t("crewCore.chat.newMessages", { n: 21 })).toBe(messages);
  }
});

test("spoken words follow the device's voice while it differs from the shown language", () => {
  // The result tells whether the call changed something: `de` after `de-AT` is the same language
  // and gives false.
  expect(useVoiceLang("fr-CA")).toBe(true);
  expect(useCoreLang("de-AT")).toBe(true);
  expect(useCoreLang("de")).toBe(false);
  // The tag keeps its region, `fr-CA`, while the language used to look up words is plain `fr`.
  expect([lang(), voiceLang(), voiceTag()]).toEqual(["de", "fr", "fr-CA"]);
  // Once the shown language is French too, no separate voice language is needed and `voiceLang` is
  // null. The tag stays, so speech is still asked for in the device's Canadian French.
  useCoreLang("fr");
  expect([voiceLang(), voiceTag()]).toEqual([null, "fr-CA"]);
  // With no separate voice, `say` reads from the shown words, just as `t` does.
  expect(say("core.spoken.drag")).toBe(t("core.spoken.drag"));
  useVoiceLang("no-NO");
  expect(voiceTag()).toBe("nb");
  // A voice without words here is dropped together with its tag, so speech falls back to the shown
  // French.
  useVoiceLang("ja");
  expect([voiceLang(), voiceTag()]).toEqual([null, "fr"]);
  useCoreLang("ja");
  expect(lang()).toBe("en");
});
