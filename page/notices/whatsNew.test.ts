/*
 * Draws the menu page of changes in two languages and looks for "Engels", the Dutch name of
 * English: it must appear in Dutch and be absent in English.
 */
import "../../test/made/pageGlobals.ts";
import { afterEach, expect, test } from "vitest";
import { setLang } from "../../src/i18n/index.ts";
import { said } from "../../test/made/said.ts";
import { WhatsNew } from "./whatsNew.ts";

afterEach(() => setLang("en"));

test.each([
  ["en", false],
  ["nl", true],
] as const)("in %s the list of changes says that it is English: %s", (lang, isSaid) => {
  setLang(lang, {});
  const { menuPage } = new WhatsNew({ getItem: () => null, setItem: () => {} });
  expect(said(menuPage.template(null)).includes("Engels")).toBe(isSaid);
});
