// How devices come aboard a boat, and what her crews say of people. `aboard.ts` has the rule.
import { type CrewPerson, STAYS_MAX } from "../../../src/watch/crew/document/crewPeople.ts";
import { joinStays } from "../../../src/watch/crew/document/stays.ts";
import type { Asked } from "../asked.ts";
import { isOfCrew } from "./aboard.ts";
import { OWNS_FROM_FIRST, wasOfCrew } from "./crews.ts";
import { beginStay, hearStays, within } from "./stays.ts";
import { endTies } from "./ties.ts";

interface Claim {
  readonly p_vessel: string;
  readonly p_device: string;
  /** Of the crew's key. */
  readonly p_proof: string;
}

interface Seat {
  readonly proof: string;
  readonly captain: number;
}

interface Key {
  /** The first key of a crew that goes on from one to the next. */
  readonly crew: string;
  readonly is_over: number;
  /** The crew's, by which it tells of its people. Null: it does not. */
  readonly document: string | null;
}

const seatOf = ({ p_vessel, p_device }: Claim, { db, me }: Asked): Seat | undefined =>
  db.get<Seat>("SELECT proof, captain FROM seats WHERE vessel = :p_vessel AND device = :p_device AND account = :me", {
    ...{ p_vessel, p_device, me },
  });

const keyOf = (vessel: string, proof: string, { db }: Asked): Key | undefined =>
  db.get<Key>("SELECT crew, is_over, document FROM crew_proofs WHERE vessel = :vessel AND proof = :proof", {
    vessel,
    proof,
  });

const isPresent = ({ p_vessel, p_proof }: Claim, asked: Asked): boolean =>
  keyOf(p_vessel, p_proof, asked)?.is_over === 0;

// ---- who comes aboard

const isOfHerCrew = ({ p_vessel, p_proof }: Claim, { db, me }: Asked): boolean =>
  db.get(`SELECT 1 WHERE ${isOfCrew(":p_vessel", ":me", ":p_proof")}`, { p_vessel, p_proof, me }) !== undefined;

/** Undefined: there is no such boat. */
const ownerOf = (vessel: string, { db }: Asked): string | null | undefined =>
  db.get<{ owner: string | null }>("SELECT owner FROM boats WHERE vessel = :vessel", { vessel })?.owner;

/** Any other key: a device that has a seat, and her owner with each. Null: there is no such boat. */
function mayBringKey(claim: Claim, asked: Asked): boolean | null {
  const owner = ownerOf(claim.p_vessel, asked);
  return owner === undefined ? null : owner === asked.me || seatOf(claim, asked) !== undefined;
}

/** With the last account that had her. */
export const isGone = (vessel: string, { db }: Asked): boolean =>
  db.get("SELECT 1 FROM gone_boats WHERE vessel = :vessel AND vessel NOT IN (SELECT vessel FROM boats)", {
    vessel,
  }) !== undefined;

/** The boat had no owner, and whoever went on with her id may be none of the crew. */
const hasLostId = ({ p_vessel, p_proof }: Claim, { db }: Asked): boolean =>
  db.get("SELECT 1 FROM crew_proofs WHERE vessel = :p_vessel AND proof = :p_proof AND has_lost_id", {
    ...{ p_vessel, p_proof },
  }) !== undefined;

/**
 * A boat that nobody is aboard of and nobody owns is anybody's, without what others have of her (`wasOfCrew`). "gone": her id is
 * never given to them again.
 */
export function mayClaim(claim: Claim, asked: Asked): boolean | "gone" {
  if (isGone(claim.p_vessel, asked)) return "gone";
  const may = isOfHerCrew(claim, asked) || (mayBringKey(claim, asked) ?? true);
  return may || (hasLostId(claim, asked) && "gone");
}

/** The crew is still out there without a seat: it is not to fall apart because the boat's id is gone, or she was sold. */
export const outlivesBoat = (claim: Claim, asked: Asked): boolean =>
  hasLostId(claim, asked) ||
  (isGone(claim.p_vessel, asked) && isOfHerCrew(claim, asked)) ||
  awaitsNextKey(claim, asked);

/** Her owner is of this crew, and has not brought the next key since the sale: their device may be asleep. */
export const awaitsNextKey = (
  { p_vessel, p_proof }: Pick<Claim, "p_vessel" | "p_proof">,
  { db }: Pick<Asked, "db">,
): boolean =>
  db.get(
    `SELECT 1 FROM boats JOIN seats ON seats.vessel = boats.vessel AND account = owner
      JOIN crew_proofs AS theirs ON theirs.vessel = boats.vessel AND theirs.proof = seats.proof
      JOIN crew_proofs AS held ON held.vessel = boats.vessel AND held.crew = theirs.crew
    WHERE boats.vessel = :p_vessel AND held.proof = :p_proof
      AND held.crew NOT IN (SELECT crew FROM crew_proofs WHERE vessel = :p_vessel AND NOT is_over)`,
    { p_vessel, p_proof },
  ) !== undefined;

/** With a boat that is not there. Whoever has not her last crew's proof may be a stranger to it. */
export function beginBoat(claim: Claim, asked: Asked): void {
  if (!isOfHerCrew(claim, asked)) endTies(asked, "begunAnew", { vessel: claim.p_vessel, proof: claim.p_proof });
}

type SeatClaim = Claim & { readonly p_captain: boolean };

/**
 * Of a boat that is there. A crew that tells of its people does so with its next key, or who is taken off could bring another
 * one in between: until then a device aboard keeps its seat by the key before.
 */
export function takeSeat(claim: SeatClaim, asked: Asked): void {
  const { p_vessel: vessel, p_proof: proof } = claim;
  const before = seatOf(claim, asked)?.proof;
  const crew = crewBehind(claim, before, asked);
  const isNext = crew !== null && !isPresent(claim, asked) && !keyOf(vessel, before ?? "", asked)?.document;
  sitDown({ ...claim, p_proof: isNext || isPresent(claim, asked) ? proof : (before ?? proof) }, asked);
  if (isNext) bringKey(claim, crew, before !== undefined, asked);
}

/**
 * A late device of the owner may tell of a key that the crew had for a while and nobody told of, as if it were another crew's:
 * that one ends as its last device goes on to the key of the crew.
 */
function sitDown(claim: SeatClaim, asked: Asked): void {
  const { db, me, nowMs } = asked;
  const { p_vessel: vessel, p_proof: proof } = claim;
  const before = seatOf(claim, asked)?.proof;
  db.run(
    `INSERT OR REPLACE INTO seats SELECT :p_vessel, :p_device, :me, :p_captain, coalesce(min(since), :nowMs), :p_proof
    FROM seats WHERE vessel = :p_vessel AND account = :me`,
    { ...claim, me, nowMs },
  );
  for (const gone of ["left_devices", "sold_seats"]) {
    db.run(`DELETE FROM ${gone} WHERE vessel = :p_vessel AND device = :p_device`, { ...claim });
  }
  const crewOf = (key: string) => `(SELECT crew FROM crew_proofs WHERE vessel = :vessel AND proof = ${key})`;
  db.run(
    `UPDATE crew_proofs SET is_over = TRUE WHERE vessel = :vessel AND crew = ${crewOf(":before")} AND crew <> ${crewOf(":proof")}
      AND crew NOT IN (SELECT crew FROM seats JOIN crew_proofs USING (vessel, proof) WHERE vessel = :vessel)`,
    { vessel, proof, before: before ?? null },
  );
  beginStay(vessel, me, asked);
  asked.readmit();
}

/** A device of the crew that lost its seat, however long it slept, unless its person left. The owner's stay. */
export const hasSeatStill = (claim: Claim, asked: Asked): boolean =>
  isOfHerCrew(claim, asked) &&
  asked.db.get<{ isStill: number }>(
    `SELECT NOT has_left AS isStill FROM boats JOIN crew_stays USING (vessel)
    WHERE vessel = :vessel AND owner IS NOT :me AND account = :me ORDER BY from_at DESC LIMIT 1`,
    { vessel: claim.p_vessel, me: asked.me },
  )?.isStill === 1;

// ---- how a crew goes on

/**
 * The crew whose present key this is or becomes. `before`: the key by which the device has its seat. One that ended returns only
 * with a device of its crew whose own still counts, as two made a new key at once; null: any other is late.
 */
function crewBehind({ p_vessel, p_proof }: Claim, before: string | undefined, asked: Asked): string | null {
  const known = keyOf(p_vessel, p_proof, asked);
  const left = before === undefined ? undefined : keyOf(p_vessel, before, asked);
  if (!known) return left?.crew ?? p_proof;
  return known.is_over === 0 || (left?.is_over === 0 && left.crew === known.crew) ? known.crew : null;
}

/** `hadSeat`: the device had one in this crew, which goes on without whoever has not the key. */
function bringKey({ p_vessel, p_proof }: Claim, crew: string, hadSeat: boolean, asked: Asked): void {
  asked.db.run(
    `INSERT INTO crew_proofs SELECT :p_vessel, :p_proof, FALSE, FALSE, :crew, max(document)
      FROM crew_proofs WHERE vessel = :p_vessel AND crew = :crew
    ON CONFLICT DO UPDATE SET is_over = FALSE, has_lost_id = FALSE`,
    { p_vessel, p_proof, crew },
  );
  if (hadSeat) endTies(asked, "newKey", { vessel: p_vessel, proof: p_proof, crew });
}

/**
 * For a device aboard whose page may be closed. An open one may still be telling of earlier keys, which would follow this one:
 * it comes by itself to a key that is known.
 */
export function followKey(claim: Claim, asked: Asked): void {
  const seat = seatOf(claim, asked);
  if (seat && !isPresent(claim, asked)) takeSeat({ ...claim, p_captain: seat.captain === 1 }, asked);
}

/** Older builds do not say since when. */
type ToldPerson = Pick<CrewPerson, "account" | "word"> & { readonly stays: CrewPerson["stays"] | null };

/** Of one boat, the latest. */
const WORDS_MAX = 4096;

/**
 * `p_crew`: whose document says so. Her owner's device may have begun another crew than that by whose key it has its seat. What a
 * device tells that has not heard of the present key is old.
 */
export function hearPeople(
  { p_crew: document, ...claim }: Claim & { readonly p_crew: string },
  people: readonly ToldPerson[],
  asked: Asked,
): void {
  const { p_vessel: vessel, p_proof: proof } = claim;
  const { db, me } = asked;
  const seat = seatOf(claim, asked);
  if (!seat) return;
  const heard = keyOf(vessel, seat.proof, asked)?.document ?? document;
  const isAnother = heard !== document && ownerOf(vessel, asked) === me;
  const crew = crewBehind(claim, isAnother ? undefined : seat.proof, asked);
  if (crew === null) return;
  const sinceMs = knowsSince(vessel, asked);
  // Before the key: it ends the seats of those whom the crew does not say to be aboard.
  for (const person of people) hearWord({ vessel, crew, proof, ...person }, sinceMs, asked);
  db.run(
    `DELETE FROM crew_words WHERE vessel = :vessel AND rowid NOT IN (
      SELECT rowid FROM crew_words WHERE vessel = :vessel ORDER BY rowid DESC LIMIT ${WORDS_MAX})`,
    { vessel },
  );
  if (seat.proof !== proof) sitDown({ ...claim, p_captain: seat.captain === 1 }, asked);
  if (!isPresent(claim, asked)) bringKey(claim, crew, !isAnother, asked);
  db.run("UPDATE crew_proofs SET document = coalesce(document, :document) WHERE vessel = :vessel AND crew = :crew", {
    ...{ vessel, crew, document },
  });
  endTies(asked, "told", { vessel });
  // The crew may have been without internet since then.
  for (const { account, word, stays } of people)
    if (stays) hearStays({ vessel, account, word, crew }, stays, sinceMs, asked);
}

/**
 * Nobody tells of a time before they were aboard themselves, or a changed program could give itself the boat's past, and take
 * somebody else's away. But her first owner may have had no internet until now.
 */
function knowsSince(vessel: string, { db, me, nowMs }: Asked): number {
  const known = db.get<{ since: number }>(
    `SELECT iif(${OWNS_FROM_FIRST}, sold_at, from_at) AS since
    FROM crew_stays JOIN boats USING (vessel) WHERE vessel = :vessel AND account = :me AND until_at IS NULL`,
    { vessel, me },
  );
  return known?.since ?? nowMs;
}

/** It takes the place of what the crew said before, as the latest on this boat. The same again is no news. */
function hearWord(
  { stays, ...told }: ToldPerson & Readonly<Record<"vessel" | "crew" | "proof", string>>,
  sinceMs: number,
  { db, nowMs }: Asked,
): void {
  const before = db.get<Pick<typeof told, "word" | "proof"> & { readonly stays: string | null }>(
    "SELECT word, proof, stays FROM crew_words WHERE vessel = :vessel AND account = :account AND crew = :crew",
    { ...told },
  );
  // Taking them off would have changed the key: they were invited since.
  if (told.word === "off" && before?.word === "aboard" && before.proof === told.proof) return;
  const isSame = before?.word === told.word;
  const known = isSame && before.stays ? (JSON.parse(before.stays) as CrewPerson["stays"]) : [];
  const all = stays && JSON.stringify(joinStays([...known, ...within(stays, sinceMs, nowMs)]).slice(-STAYS_MAX));
  db.run(
    isSame
      ? `UPDATE crew_words SET proof = :proof, stays = coalesce(:all, stays)
        WHERE vessel = :vessel AND account = :account AND crew = :crew`
      : "INSERT OR REPLACE INTO crew_words SELECT :vessel, id, :crew, :proof, :word, :all FROM accounts WHERE id = :account",
    { ...told, all },
  );
}

/**
 * Her owner's block takes off her boats whoever was ever aboard and is not of the crew with which she was aboard last: who
 * left by themselves still has its key. No crew says that.
 */
export function takeOffBlocked(person: string, asked: Asked): void {
  const { db, me } = asked;
  const crewsOf = (account: string) =>
    `SELECT crew FROM seats JOIN crew_proofs USING (vessel, proof) WHERE seats.vessel = boats.vessel AND account = ${account}`;
  const boats = db.all<{ vessel: string; isAboard: number }>(
    `SELECT vessel, (vessel, :person) IN (SELECT vessel, account FROM seats) AS isAboard FROM boats
    WHERE owner = :me AND ${wasOfCrew("boats.vessel", ":person")}
      AND coalesce((${crewsOf(":me")} ORDER BY seats.rowid DESC LIMIT 1), '') NOT IN (${crewsOf(":person")})`,
    { me, person },
  );
  for (const { vessel, isAboard } of boats) {
    db.run("INSERT OR REPLACE INTO crew_words VALUES (:vessel, :person, '', '', 'off', NULL)", { vessel, person });
    if (isAboard) endTies(asked, "shutOut", { vessel });
  }
}
