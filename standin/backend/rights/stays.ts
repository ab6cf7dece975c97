// When people were aboard a boat: what her crew wrote and read then is theirs.
//
// Her crews tell it, and where they don't, seats do. An absence that was told is never read, whichever device tells later that it
// has not heard of it: absences add up, each until the first sign of a return. So it makes no difference in which order phones
// come online.
import type { CrewPerson } from "../../../src/watch/crew/document/crewPeople.ts";
import { absencesBetween, joinStays, type Stay, withoutStays } from "../../../src/watch/crew/document/stays.ts";
import type { Asked } from "../asked.ts";

/** Of one person, the latest. */
const ABSENCES_MAX = 256;

/** Of whom, on which boat. */
type Mate = Readonly<Record<"vessel" | "account", string>>;

/** With a seat, or as her owner. Of who comes aboard a crew may have told before. */
export function beginStay(vessel: string, account: string, asked: Asked): void {
  const { nowMs } = asked;
  const who = { vessel, account };
  const told = toldOf(who, asked).find(({ isLast }) => isLast)?.stays ?? [];
  settle(who, { stays: [...told, { from: nowMs, until: null }], absences: [], returns: [nowMs] }, asked);
}

/** `sinceMs`: nobody knows of a time before they were aboard themselves. */
export function hearStays(
  { crew, word, ...who }: Mate & Pick<CrewPerson, "word"> & { readonly crew: string },
  stays: readonly Stay[],
  sinceMs: number,
  asked: Asked,
): void {
  const known = within(stays, sinceMs, asked.nowMs);
  const gone =
    word === "aboard" || isAboard(who, asked) ? [] : known.slice(-1).map(({ until }) => until ?? asked.nowMs);
  // Whoever stays aboard with another crew of hers is not away. That is kept as an absence of no time: once the other one has ended,
  // this one still says that they were.
  const others = toldOf(who, asked).filter((told) => told.crew !== crew && told.hasSeat);
  const aboard = others.flatMap((told) => told.stays);
  const away = absencesBetween(known).flatMap((absence) => [
    { from: absence.from, until: absence.from },
    ...withoutStays([absence], aboard),
  ]);
  const returns = startsOf(stays.filter(({ from }) => from > sinceMs)).map((at) => Math.min(at, asked.nowMs));
  settle(who, { stays: known, absences: [...away, ...gone.map((from) => ({ from, until: null }))], returns }, asked);
}

/** As far as somebody knows who is aboard since then. */
export function within(stays: readonly Stay[], sinceMs: number, nowMs: number): readonly Stay[] {
  const known = (at: number) => Math.min(nowMs, Math.max(at, sinceMs));
  return joinStays(
    stays.map(({ from, until }) => ({ from: known(from), until: until === null ? null : known(until) })),
  );
}

const isAboard = (who: Mate, { db }: Asked): boolean =>
  db.get(
    `SELECT 1 FROM boats WHERE vessel = :vessel
      AND (owner = :account OR vessel IN (SELECT vessel FROM seats WHERE account = :account))`,
    who,
  ) !== undefined;

interface CrewsWord {
  readonly crew: string;
  readonly stays: readonly Stay[];
  /** No crew said anything of them since. */
  readonly isLast: number;
  /** By a key of this crew. */
  readonly hasSeat: number;
}

/** What those of her crews tell that say that they are aboard. */
function toldOf(who: Mate, { db }: Asked): readonly CrewsWord[] {
  const words = db.all<Omit<CrewsWord, "stays"> & { readonly stays: string }>(
    `SELECT told.crew AS crew, stays,
      told.rowid = (SELECT max(rowid) FROM crew_words WHERE vessel = :vessel AND account = :account) AS isLast,
      told.crew IN (SELECT crew FROM seats JOIN crew_proofs USING (vessel, proof)
        WHERE vessel = :vessel AND account = :account) AS hasSeat
    FROM crew_words AS told JOIN crew_proofs USING (vessel, proof)
    WHERE vessel = :vessel AND account = :account AND word = 'aboard' AND NOT is_over AND stays IS NOT NULL`,
    who,
  );
  return words.map((told) => ({ ...told, stays: JSON.parse(told.stays) }));
}

interface Told {
  readonly stays: readonly Stay[];
  readonly absences: readonly Stay[];
  /** When they were back. */
  readonly returns: readonly number[];
}

/**
 * Joins what is told of somebody with what is known. Their time before a sale is settled, and her owner is always of her crew.
 * Whoever never had a seat gets their time with it.
 */
function settle(who: Mate, told: Told, asked: Asked): void {
  const boat = asked.db.get<{ name: string; soldAt: number; ownedAt: number | null }>(
    `SELECT name, sold_at AS soldAt, iif(owner = :account, owned_at, NULL) AS ownedAt FROM boats
    WHERE vessel = :vessel AND :account IN (SELECT id FROM accounts)`,
    who,
  );
  // A crew also tells of people whose account is gone.
  if (!boat) return;
  const known = knownOf(who, asked);
  const owned = boat.ownedAt === null ? [] : [{ from: boat.ownedAt, until: null }];
  const isHere = isAboard(who, asked);
  // Nobody is aboard now without a seat.
  const heard = withoutStays(told.stays, [{ from: 0, until: boat.soldAt }]).filter(
    ({ from, until }) => from !== until && (isHere || (until !== null && known.stays.length > 0)),
  );
  const returns = [...told.returns, ...startsOf(known.stays)];
  // Of two that began at the same time the one that was heard first counts.
  const all = new Map([...told.absences, ...known.absences].map((absence) => [absence.from, absence]));
  const absences = withoutStays([...all.values()], owned).map((absence) => untilBack(absence, returns));
  const stays = withoutStays(joinStays([...known.stays, ...heard, ...owned]), absences);
  const last = known.stays.at(-1);
  const end = last && last.until !== null ? last : { name: boat.name, hasLeft: 0 };
  keep(who, { absences, stays: stays.map((stay) => ({ ...(stay.until === null ? LASTING : end), ...stay })) }, asked);
}

/** As it is kept. */
interface KeptStay extends Stay {
  /** What she was called as they left her. */
  readonly name: string | null;
  readonly hasLeft: number;
}

const LASTING = { name: null, hasLeft: 0 };

interface Times {
  readonly stays: readonly KeptStay[];
  readonly absences: readonly Stay[];
}

const knownOf = (who: Mate, { db }: Asked): Times => ({
  stays: db.all<KeptStay>(
    `SELECT from_at AS "from", until_at AS until, boat_name AS name, has_left AS hasLeft FROM crew_stays
    WHERE vessel = :vessel AND account = :account AND NOT is_kept ORDER BY from_at`,
    who,
  ),
  absences: db.all<Stay>(
    `SELECT from_at AS "from", until_at AS until FROM crew_absences
    WHERE vessel = :vessel AND account = :account ORDER BY from_at DESC LIMIT ${ABSENCES_MAX}`,
    who,
  ),
});

function keep(who: Mate, { stays, absences }: Times, { db }: Asked): void {
  db.run("DELETE FROM crew_stays WHERE vessel = :vessel AND account = :account AND NOT is_kept", who);
  db.run("DELETE FROM crew_absences WHERE vessel = :vessel AND account = :account", who);
  for (const stay of stays) {
    db.run("INSERT OR IGNORE INTO crew_stays VALUES (:vessel, :account, :from, :until, FALSE, :name, :hasLeft)", {
      ...{ ...who, ...stay },
    });
  }
  for (const absence of absences) {
    db.run("INSERT INTO crew_absences VALUES (:vessel, :account, :from, :until)", { ...who, ...absence });
  }
}

const startsOf = (stays: readonly Stay[]): readonly number[] =>
  stays.flatMap(({ from, until }) => (from === until ? [] : from));

function untilBack({ from, until }: Stay, returns: readonly number[]): Stay {
  const back = Math.min(until ?? Number.POSITIVE_INFINITY, ...returns.filter((at) => at >= from));
  return { from, until: Number.isFinite(back) ? back : null };
}
