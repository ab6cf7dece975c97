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
const SAFE = new Set(
  `safe safely sicher sichere sicherer sicheres sûr sûre seguro segura sicuro sicura veilig veilige sikker sikkert tryg
  trygg trygt tryggt säker säkert turvallinen turvallista bezpieczny bezpieczna bezpieczne bezpiecznie siguran sigurna
  sigurno ασφαλής ασφαλές ασφαλή güvenli emniyetli`.split(/\s+/),
);
/** How many words may stand between a length and the word that makes it a depth. */
const BESIDE = 3;

/** In any of the application's languages. "300 m to the shop" and "good holding in sand" are fine. */
export function breaksTextRule(text: string): boolean {
  const words =
    text
      .normalize("NFC")
      .toLowerCase()
      .match(/\d+(?:[.,]\d+)?|\p{L}+/gu) ?? [];
  return words.some((word, at) => {
    if (SAFE.has(word)) return true;
    if (!/^\d/.test(word) || !LENGTHS.has(words[at + 1] ?? "")) return false;
    return words.slice(Math.max(0, at - 1 - BESIDE), at + 3 + BESIDE).some((near) => DEPTHS.has(near));
  });
}
