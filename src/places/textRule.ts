// What nobody may write about a place: how deep it is, or that it is safe. Whoever reads it might rely on it.

const LENGTHS = new Set(
  `m meter meters metre metres ft foot feet fathom fathoms mètre mètres pied pieds fuß faden metro metros pie pies metri
  piede piedi pé pés voet fot fod metriä jalkaa metry metrów stóp metra metara stopa μ μέτρα μέτρο πόδια ayak`.split(
    /\s+/,
  ),
);
const DEPTHS = new Set(
  `deep depth depths tief tiefe wassertiefe profond profonde profondeur profundo profunda profundidad profondo profonda
  profondità fondale fondali fundo profundidade diep diepte dyb dybt dybde dybden dyp dypt djup djupt djupet syvä syvää
  syvyys syvyyttä głęboki głęboko głębokość głębokości duboko dubina dubine βαθύ βάθος βάθη derin derinlik derinliği`.split(
    /\s+/,
  ),
);
/** By language: what says that a place is safe, and what turns that into a warning. */
const SAFE: readonly (readonly [safe: string, not: string])[] = [
  ["safe safely", "not no never"],
  ["sicher sichere sicherer sicheres", "nicht nie niemals kein keine keinen keiner"],
  ["sûr sûre", "n ne pas jamais aucun aucune"],
  ["seguro segura", "no não nunca tampoco"],
  ["sicuro sicura", "non mai"],
  ["veilig veilige", "niet nooit geen"],
  ["sikker sikkert tryg trygg trygt tryggt säker säkert", "ikke inte aldrig aldri ingen inget"],
  ["turvallinen turvallista", "ei eivät eikä"],
  ["bezpieczny bezpieczna bezpieczne bezpiecznie", "nie nigdy"],
  ["siguran sigurna sigurno", "nije nisu nikad nikada"],
  ["ασφαλής ασφαλές ασφαλή", "δεν όχι μη μην ποτέ"],
  ["güvenli emniyetli", "değil"],
];
const NOTS = new Map(SAFE.flatMap(([safe, not]) => safe.split(" ").map((word) => [word, not.split(" ")] as const)));
/** How many words may stand between "not" and what it denies: "not a very safe place". */
const DENIED = 2;
/** How many words may stand between a length and the word that makes it a depth. */
const BESIDE = 3;

const wordsOf = (text: string): readonly string[] => text.match(/\d+(?:[.,]\d+)?|\p{L}+/gu) ?? [];

const isCapital = (word = ""): boolean => /^\p{Lu}\p{Ll}/u.test(word);

/** "Porto Seguro" and "Safe Harbor Plymouth" are names. The first word of a clause is capital without being one. */
const isOfName = (words: readonly string[], at: number): boolean =>
  isCapital(words[at]) && (at > 0 || (isCapital(words[1]) && isCapital(words[2])));

function saysSafe(clause: string): boolean {
  const written = wordsOf(clause);
  const words = written.map((word) => word.toLowerCase());
  return words.some((word, at) => {
    if (isOfName(written, at)) return false;
    // Turkish says "not" behind the word.
    const beside = [...words.slice(Math.max(0, at - 1 - DENIED), at), words[at + 1] === "değil" ? "değil" : ""];
    return NOTS.get(word)?.every((not) => !beside.includes(not)) ?? false;
  });
}

function saysDepth(text: string): boolean {
  const words = wordsOf(text);
  return words.some((word, at) => {
    if (!/^\d/.test(word) || !LENGTHS.has(words[at + 1] ?? "")) return false;
    return words.slice(Math.max(0, at - 1 - BESIDE), at + 3 + BESIDE).some((near) => DEPTHS.has(near));
  });
}

/**
 * In any of the application's languages. "300 m to the shop", "good holding in sand" and "not safe in a westerly" are
 * fine, and so are names: "on to Porto Seguro".
 */
export function breaksTextRule(text: string): boolean {
  const said = text.normalize("NFC").replace(/n['’]t\b/gi, " not");
  return saysDepth(said.toLowerCase()) || said.split(/[.,:;!?()…\n]|\s[-–—]+\s/).some(saysSafe);
}
