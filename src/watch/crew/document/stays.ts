// Times aboard: how they add up, and what lies between them.

/** Wall ms. */
export interface Stay {
  readonly from: number;
  /** Null: it lasts. */
  readonly until: number | null;
}

const endOf = ({ until }: Stay): number => until ?? Number.POSITIVE_INFINITY;

/** In their order, those that meet as one. */
export function joinStays(stays: readonly Stay[]): readonly Stay[] {
  const joined: Stay[] = [];
  for (const stay of [...stays].sort((a, b) => a.from - b.from)) {
    const last = joined.at(-1);
    if (!last || endOf(last) < stay.from) joined.push(stay);
    else if (endOf(stay) > endOf(last)) joined[joined.length - 1] = { from: last.from, until: stay.until };
  }
  return joined;
}

/** Of joined ones. */
export const absencesBetween = (stays: readonly Stay[]): readonly Stay[] =>
  stays.slice(1).map(({ from }, i) => ({ from: endOf(stays[i] as Stay), until: from }));

/** What is left of them. */
export const withoutStays = (stays: readonly Stay[], others: readonly Stay[]): readonly Stay[] =>
  others.reduce((left, other) => left.flatMap((stay) => withoutStay(stay, other)), stays);

function withoutStay(stay: Stay, other: Stay): readonly Stay[] {
  const [from, until] = [Math.max(stay.from, other.from), Math.min(endOf(stay), endOf(other))];
  if (from >= until) return [stay];
  return [
    { from: stay.from, until: from },
    { from: until, until: stay.until },
  ].filter((part) => part.from < endOf(part));
}
