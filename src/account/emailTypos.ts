// Guesses the mail domain that somebody meant.

const DOMAINS = [
  "gmail.com googlemail.com outlook.com hotmail.com hotmail.co.uk hotmail.fr live.com msn.com",
  "yahoo.com yahoo.co.uk yahoo.fr yahoo.de ymail.com icloud.com me.com mac.com aol.com proton.me protonmail.com",
  "gmx.de gmx.net gmx.com web.de t-online.de mail.com orange.fr wanadoo.fr free.fr libero.it btinternet.com",
  "comcast.net verizon.net fastmail.com telia.com online.no ziggo.nl wp.pl zoho.com",
].flatMap((line) => line.split(" "));

/**
 * Wrong endings, listed under the one that was meant. An ending must stand under one key only,
 * since a later entry would replace the earlier in the map.
 */
const TYPOS = { com: "con cmo ocm vom xom comm coom cm om cpm cim", net: "ney ner nte bet", org: "ogr rog orf" };
const TOP_LEVEL: ReadonlyMap<string, string> = new Map(
  Object.entries(TYPOS).flatMap(([meant, typos]) => typos.split(" ").map((typo) => [typo, meant])),
);

/** Short labels resemble too many others. */
const LABEL_MIN = 4;

/** The corrected address, or nothing when it looks right or nobody can tell. */
export function suggestEmail(typed: string): string | null {
  const address = typed.trim();
  const at = address.lastIndexOf("@");
  // Both no @ (-1) and nothing before it (0) end here.
  if (at < 1) return null;
  const domain = address
    .slice(at + 1)
    .toLowerCase()
    .replace(/\.+$/, "");
  // Trailing dots are gone by now, so "gmail.com." counts as right and gets no suggestion.
  if (domain === "" || DOMAINS.includes(domain)) return null;
  const meant = meantDomain(domain);
  // The part before the @ goes back as typed; only the domain was put in lower case.
  return meant === null || meant === domain ? null : `${address.slice(0, at)}@${meant}`;
}

function meantDomain(domain: string): string | null {
  const labels = domain.split(".");
  // A lone label is completed only when it matches exactly: "gmail" gives gmail.com, "gmial" gives
  // nothing.
  if (labels.length === 1) return DOMAINS.find((known) => known === `${domain}.com`) ?? null;
  const topLevel = TOP_LEVEL.get(labels.at(-1) ?? "");
  // Only the last label is mended: "yahoo.cim" becomes "yahoo.com", which is listed and returned
  // at once.
  const fixed = topLevel === undefined ? domain : [...labels.slice(0, -1), topLevel].join(".");
  if (DOMAINS.includes(fixed)) return fixed;
  const taken = new Set(likeDomains(fixed));
  const [only] = taken;
  // One candidate or none: "hmail.com" is one letter from gmail, ymail and mail, so nobody can
  // tell.
  if (only !== undefined && taken.size === 1) return only;
  // A mended ending is worth suggesting even for an unlisted domain, as with harbour.con.
  return topLevel === undefined ? null : fixed;
}

const split = (domain: string): readonly [first: string, rest: string] => {
  // Needs a dot: without one, indexOf gives -1 and the slice would cut off the last letter. Lone
  // labels were answered earlier in `meantDomain`.
  const dot = domain.indexOf(".");
  return [domain.slice(0, dot), domain.slice(dot + 1)];
};

/** One for each first label that may be meant, where one stands out. */
function likeDomains(domain: string): string[] {
  const [typed, rest] = split(domain);
  const known = new Set(DOMAINS.map((listed) => split(listed)[0]));
  const isLike = (label: string) =>
    label.length >= LABEL_MIN && typed.length >= LABEL_MIN && editDistance(label, typed) === 1;
  // A known label is taken at its word; otherwise ymail would also be read as gmail.
  const labels = known.has(typed) ? [typed] : [...known].filter(isLike);
  return labels.flatMap((label) => oneOf(label, rest) ?? []);
}

function oneOf(label: string, rest: string): string | null {
  const domains = DOMAINS.filter((domain) => split(domain)[0] === label);
  const same = `${label}.${rest}`;
  if (domains.includes(same)) return same;
  const distance = (domain: string) => editDistance(split(domain)[1], rest);
  const [first] = domains;
  if (first !== undefined && domains.length === 1 && distance(first) <= 1) return first;
  const near = domains.filter((domain) => distance(domain) === 1);
  // With several near endings .com wins, else a single one: "yahoo.co" gives yahoo.com, but
  // "gmx.ne" is one letter from both gmx.de and gmx.net and gives null.
  return near.find((domain) => domain === `${label}.com`) ?? (near.length === 1 ? (near[0] ?? null) : null);
}

/** How many letters were left out, put in, mistaken, or swapped with their neighbour. */
export function editDistance(a: string, b: string): number {
  let before: number[] = [];
  // The row for an empty `a`: reaching the first j letters of `b` takes j insertions.
  let last = Array.from({ length: b.length + 1 }, (_, j) => j);
  for (let i = 1; i <= a.length; i++) {
    const row = [i];
    for (let j = 1; j <= b.length; j++) {
      const isSame = a[i - 1] === b[j - 1];
      let least = Math.min((last[j] ?? 0) + 1, (row[j - 1] ?? 0) + 1, (last[j - 1] ?? 0) + (isSame ? 0 : 1));
      // A swap steps back two letters in both words, which is why the row before the last is kept
      // too.
      if (i > 1 && j > 1 && a[i - 1] === b[j - 2] && a[i - 2] === b[j - 1]) {
        least = Math.min(least, (before[j - 2] ?? 0) + 1);
      }
      row.push(least);
    }
    before = last;
    last = row;
  }
  return last[b.length] ?? 0;
}
