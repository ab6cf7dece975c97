// Message texts that hold links, buttons or bold words, as nodes: what comes from other people is never read as markup.
import { html } from "lit-html";
import type { MessageKey, ValuesOf } from "../../src/i18n/catalogue.ts";
import { num, wordsOf } from "../../src/i18n/index.ts";

/** Splits at placeholders and bold marks, and keeps them. */
const PIECES = /(\{\w+\}|<\/?b>)/;

/** Each placeholder takes a text, a number or a template; `n` also chooses the plural form. */
export function richText<Key extends MessageKey>(
  key: Key,
  values: { readonly [Name in keyof ValuesOf<Key>]: Name extends "n" ? number : unknown },
): unknown {
  const given = new Map<string, unknown>(Object.entries(values));
  const n = given.get("n");
  const text = wordsOf(key, typeof n === "number" ? { n } : undefined);
  const plain: unknown[] = [];
  let bold: unknown[] | null = null;
  for (const piece of text.split(PIECES)) {
    if (piece === "<b>") bold = [];
    else if (piece === "</b>") {
      plain.push(html`<b>${bold}</b>`);
      bold = null;
    } else (bold ?? plain).push(filled(piece, given));
  }
  return plain;
}

/** A placeholder without a value stays as it is written. */
function filled(piece: string, given: ReadonlyMap<string, unknown>): unknown {
  const name = /^\{(\w+)\}$/.exec(piece)?.[1];
  if (name === undefined || !given.has(name)) return piece;
  const value = given.get(name);
  return typeof value === "number" ? num(value) : value;
}

/** A link to another site, in a window of its own. An address that is no web address is only its words. */
export function outsideLink(address: string, words: string): unknown {
  if (!URL.canParse(address)) return words;
  const { protocol, href } = new URL(address);
  if (protocol !== "https:" && protocol !== "http:") return words;
  return html`<a class="qm-link" href=${href} target="_blank" rel="noopener noreferrer">${words}</a>`;
}
