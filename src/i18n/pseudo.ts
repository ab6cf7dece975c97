// The pseudo-language: accented and longer English, so that words which come from no table stand out on a screen.
import type { Message, Table } from "./catalogue.ts";

const PLAIN = "aeioucnszyAEIOUCNSZY";
const ACCENTED = "áéíöüçñšžýÁÉÍÖÜÇÑŠŽÝ";

const accent = (letter: string) => ACCENTED[PLAIN.indexOf(letter)] ?? letter;

export function pseudo(text: string): string {
  let shown = 0;
  const pieces = text.split(/(\{\w+\})/).map((piece, index) => {
    if (index % 2 === 1) return piece; // a placeholder
    shown += piece.replace(/\s/g, "").length;
    return piece.replace(/[a-z]/gi, accent);
  });
  return `[${pieces.join("")}${"·".repeat(Math.max(1, Math.round(0.4 * shown)))}]`;
}

function pseudoMessage(message: Message): Message {
  if (typeof message === "string") return pseudo(message);
  const { other, ...forms } = message;
  return {
    ...Object.fromEntries(Object.entries(forms).map(([form, text]) => [form, pseudo(text)])),
    other: pseudo(other),
  };
}

export function pseudoTable(english: Table): Table {
  return Object.fromEntries(Object.entries(english).map(([key, message]) => [key, pseudoMessage(message)]));
}
