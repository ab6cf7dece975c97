// Who is aboard a boat, and was: devices have seats by a proof that only her crew can make, while the crew says no other.
import type { CrewPerson } from "../../../src/watch/crew/document/crewPeople.ts";
import type { Asked } from "../asked.ts";
import { MY_BOATS } from "./flotillas.ts";
import { ABOARD_TOLD, endTies, IS_OFF } from "./ties.ts";

interface Claim {
  readonly p_vessel: string;
  readonly p_device: string;
  readonly p_proof: string;
}

interface SeatClaim extends Claim {
  readonly p_captain: boolean;
}

export const isAboard = (vessel: string, { db, me }: Asked): boolean =>
  db.get(
    `SELECT 1 FROM boats WHERE vessel = :vessel AND (owner = :me
      OR vessel IN (SELECT vessel FROM seats WHERE account = :me))`,
    { vessel, me },
  ) !== undefined;

/** The owner and the captain, and while nobody owns her, whoever is aboard; null: there is no such boat. */
export const looksAfter = (vessel: string, { db, me }: Asked): boolean | null => {
  const boat = db.get<{ own: number | null }>(
    `SELECT owner IS :me OR EXISTS (SELECT 1 FROM seats
      WHERE seats.vessel = boats.vessel AND account = :me AND (captain OR owner IS NULL)) AS own
    FROM boats WHERE vessel = :vessel`,
    { vessel, me },
  );
  return boat ? boat.own === 1 : null;
};

/**
 * A key that the backend doesn't know: her owner, also with a device that is new aboard; else with a device that has a seat the
 * captain, whom her crew told to be aboard, and anybody while nobody owns her. Null: there is no such boat.
 */
function mayBringKey({ p_vessel, p_device }: Claim, { db, me }: Asked): boolean | null {
  const boat = db.get<{ may: number }>(
    `SELECT owner IS :me OR EXISTS (SELECT 1 FROM seats WHERE vessel = :p_vessel AND device = :p_device AND account = :me
      AND (captain OR owner IS NULL OR account IN ${ABOARD_TOLD})) AS may
    FROM boats WHERE vessel = :p_vessel`,
    { p_vessel, p_device, me },
  );
  return boat ? boat.may === 1 : null;
}

/**
 * Whoever was taken off has it in vain. Her buyer may go on with the key of the crew that he was of: who sold her has it still,
 * and needs to be let aboard since.
 */
function isCrewsProof({ p_vessel, p_proof }: Claim, asked: Asked): boolean {
  const values = { p_vessel, p_proof, me: asked.me };
  const isThis = "vessel = :p_vessel AND proof = :p_proof";
  const has = (rows: string) => asked.db.get(`SELECT 1 FROM ${rows}`, values) !== undefined;
  const word = "crew_words WHERE vessel = :p_vessel AND account = :me";
  if (!has(`crew_proofs WHERE ${isThis} AND NOT is_over`) || has(`${word} AND is_off`)) return false;
  const isSold = has(
    `sold_proofs JOIN boats USING (vessel) WHERE ${isThis} AND sold_at >= coalesce((SELECT heard_at FROM ${word}), 0)`,
  );
  return !isSold || !hasCrewsPast(p_vessel, asked);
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
 * Who has the crew's proof is of the crew, unless they were taken off. One that nobody is aboard of and nobody owns is
 * anybody's, without what others have of her (`wasOfCrew`). "gone": her id is never given to them again.
 */
export function mayClaim(claim: Claim, asked: Asked): boolean | "gone" {
  if (isGone(claim.p_vessel, asked)) return "gone";
  const may = isCrewsProof(claim, asked) || (mayBringKey(claim, asked) ?? true);
  return may || (hasLostId(claim, asked) && "gone");
}

/** The boat's id is gone while the crew is still out there: it is not to fall apart for that. */
export const outlivesBoat = (claim: Claim, asked: Asked): boolean =>
  hasLostId(claim, asked) || (isGone(claim.p_vessel, asked) && isCrewsProof(claim, asked));

/** With a boat that is not there. Whoever has not her last crew's proof may be a stranger to it. */
export function beginBoat(claim: Claim, asked: Asked): void {
  if (!isCrewsProof(claim, asked)) endTies(asked, "begunAnew", { vessel: claim.p_vessel, proof: claim.p_proof });
}

interface Key {
  /** The first key of a crew that goes on from one to the next. */
  readonly crew: string;
  readonly is_over: number;
}

const keyOf = (vessel: string, proof: string, { db }: Asked): Key | undefined =>
  db.get<Key>("SELECT crew, is_over FROM crew_proofs WHERE vessel = :vessel AND proof = :proof", { vessel, proof });

/** No crew of hers has it now, as far as was told. */
export const isNewKey = ({ p_vessel, p_proof }: Claim, asked: Asked): boolean =>
  keyOf(p_vessel, p_proof, asked)?.is_over !== 0;

/**
 * `before`: the key by which the device had its seat until now. Who follows to a known one changes nothing. One that ended
 * returns only with a device of its crew whose own still counts: any other is late.
 */
function bringKey({ p_vessel, p_proof }: Claim, before: string | undefined, asked: Asked): void {
  const known = keyOf(p_vessel, p_proof, asked);
  // Whoever got the boat may be aboard by a key from before that.
  const left = before === undefined ? undefined : (keyOf(p_vessel, before, asked) ?? { crew: before, is_over: 0 });
  if (known && (known.is_over === 0 || left?.is_over !== 0 || known.crew !== left.crew)) return;
  const crew = left?.crew ?? p_proof;
  asked.db.run(
    `INSERT INTO crew_proofs VALUES (:p_vessel, :p_proof, FALSE, FALSE, :crew)
    ON CONFLICT DO UPDATE SET is_over = FALSE, has_lost_id = FALSE`,
    { p_vessel, p_proof, crew },
  );
  if (before !== undefined) endTies(asked, "newKey", { vessel: p_vessel, proof: p_proof, before, crew });
}

/** Of a boat that is there. */
export function takeSeat(claim: SeatClaim, asked: Asked): void {
  const { db, me, nowMs } = asked;
  const { p_vessel, p_device, p_proof, p_captain } = claim;
  const values = { p_vessel, p_device, p_proof, me };
  const seat = db.get<{ proof: string }>(
    "SELECT proof FROM seats WHERE vessel = :p_vessel AND device = :p_device AND account = :me",
    values,
  );
  const { since } = db.get<{ since: number | null }>(
    "SELECT min(since) AS since FROM seats WHERE vessel = :p_vessel AND account = :me",
    values,
  ) ?? { since: null };
  bringKey(claim, seat?.proof === p_proof ? undefined : seat?.proof, asked);
  db.run("INSERT OR REPLACE INTO seats VALUES (:p_vessel, :p_device, :me, :p_captain, :since, :p_proof)", {
    ...{ ...values, p_captain, since: since ?? nowMs },
  });
  beginStay(p_vessel, me, asked);
  asked.readmit();
}

/** Of one teller on one boat, the latest. */
const WORDS_MAX = 1024;

interface Teller extends Omit<Claim, "p_proof"> {
  readonly p_crew: string;
}

/**
 * A device tells of all whom its crew has aboard or took off. Telling something again is no news, and nobody lets themselves
 * aboard.
 */
export function hearPeople(told: Teller, people: readonly CrewPerson[], asked: Asked): void {
  const vessel = told.p_vessel;
  for (const person of people) hearWord(told, person, asked);
  forgetOldWords(vessel, asked);
  dropMutual(told, people, asked);
  // What they told ends with their seats and not later, and others may be off by that.
  while (asked.db.get(`SELECT 1 FROM seats WHERE ${IS_OFF}`, { vessel })) endTies(asked, "takenOff", { vessel });
  endWhoLeft(told, people, asked);
}

function hearWord(told: Teller, { account, aboard, at: stamp }: CrewPerson, asked: Asked): void {
  const { db, me, nowMs } = asked;
  const at = aboard ? latest(stamp, invitationTold(told, account, asked)) : stamp;
  const word = { p_vessel: told.p_vessel, p_crew: told.p_crew, account, aboard, at, me };
  db.run(
    `INSERT OR IGNORE INTO heard_words SELECT :p_vessel, id, :p_crew, NOT :aboard, :at, :nowMs FROM accounts
    WHERE id = :account AND id <> :me AND :at <> ''`,
    { ...word, nowMs },
  );
  db.run(
    `INSERT OR REPLACE INTO told_people SELECT :p_vessel, id, :p_crew, :p_device, :me, NOT :aboard, :at,
      coalesce((SELECT heard.at FROM heard_words AS heard WHERE vessel = :p_vessel AND account = :account AND crew = :p_crew
        AND is_off <> :aboard AND stamp = :at), 0)
    FROM accounts WHERE id = :account AND id <> :me`,
    { ...word, p_device: told.p_device },
  );
}

function forgetOldWords(vessel: string, { db, me }: Asked): void {
  db.run(
    `DELETE FROM told_people WHERE vessel = :vessel AND teller = :me AND rowid NOT IN (
      SELECT rowid FROM told_people WHERE vessel = :vessel AND teller = :me ORDER BY rowid DESC LIMIT ${WORDS_MAX})`,
    { vessel, me },
  );
  db.run(
    `DELETE FROM heard_words WHERE vessel = :vessel AND rowid NOT IN (
      SELECT rowid FROM heard_words WHERE vessel = :vessel ORDER BY rowid DESC LIMIT ${4 * WORDS_MAX})`,
    { vessel },
  );
}

/** Who is not among the people told left, perhaps with a device asleep: that is taken from who looks after the boat. */
function endWhoLeft({ p_vessel: vessel, p_device }: Teller, people: readonly CrewPerson[], asked: Asked): void {
  const { db, me } = asked;
  // One without the present key may not have heard of them yet.
  const own = db.get<{ crew: string }>(
    `SELECT crew FROM seats JOIN crew_proofs USING (vessel, proof)
    WHERE vessel = :vessel AND device = :p_device AND NOT is_over`,
    { vessel, p_device },
  );
  if (!own || !looksAfter(vessel, asked)) return;
  const left = db.run(
    `DELETE FROM told_people WHERE vessel = :vessel AND NOT is_off AND account NOT IN (SELECT value FROM json_each(:accounts))
      AND account <> :me AND account NOT IN (SELECT account FROM seats JOIN crew_proofs USING (vessel, proof)
        WHERE vessel = :vessel AND crew <> :crew)`,
    { vessel, crew: own.crew, me, accounts: JSON.stringify(people.map(({ account }) => account)) },
  );
  if (left > 0) endTies(asked, "leftCrew", { vessel });
}

const latest = (a: string, b: string): string => (a > b ? a : b);

/** It outlasts the phone that came by it: the next one may be brought aboard by its own person. */
const invitationTold = ({ p_vessel, p_crew, p_device }: Teller, account: string, { db }: Asked): string =>
  db.get<{ stamp: string }>(
    `SELECT stamp FROM told_people WHERE vessel = :p_vessel AND crew = :p_crew AND device = :p_device
      AND account = :account AND NOT is_off`,
    { p_vessel, p_crew, p_device, account },
  )?.stamp ?? "";

/** Those whom the crew took off don't keep each other aboard by later stamps, which they could make up: somebody else has to say so. */
function dropMutual({ p_vessel, p_crew }: Teller, people: readonly CrewPerson[], { db }: Asked): void {
  const isInvited = "vessel = :p_vessel AND crew = :p_crew AND account = :account AND NOT is_off AND stamp > :at";
  let off = people.filter(({ aboard }) => !aboard);
  const accounts = () => JSON.stringify(off.map(({ account }) => account));
  for (let before = -1; before !== off.length; ) {
    before = off.length;
    const among = accounts();
    off = off.filter(({ account, at }) => {
      const values = { p_vessel, p_crew, account, at, among };
      const byOthers = `${isInvited} AND teller NOT IN (SELECT value FROM json_each(:among))`;
      return !db.get(`SELECT 1 FROM told_people WHERE ${byOthers}`, values);
    });
  }
  const among = accounts();
  for (const { account, at } of off) {
    const byThem = `${isInvited} AND teller IN (SELECT value FROM json_each(:among))`;
    db.run(`DELETE FROM told_people WHERE ${byThem}`, { p_vessel, p_crew, account, at, among });
  }
}

/** Her owner's block takes off her boats whoever is not of the crew with which she was aboard last. */
export function takeOffBlocked(person: string, asked: Asked): void {
  const { db, me, nowMs } = asked;
  const crewOf = (account: string) =>
    `SELECT coalesce(crew, proof) FROM seats LEFT JOIN crew_proofs USING (vessel, proof)
    WHERE seats.vessel = boats.vessel AND account = ${account}`;
  const boats = db.all<{ vessel: string }>(
    `SELECT vessel FROM boats WHERE owner = :me AND vessel IN (SELECT vessel FROM seats WHERE account = :person)
      AND coalesce((${crewOf(":me")} ORDER BY seats.rowid DESC LIMIT 1), '') NOT IN (${crewOf(":person")})`,
    { me, person },
  );
  for (const { vessel } of boats) {
    db.run("INSERT OR REPLACE INTO told_people VALUES (:vessel, :person, '', '', :me, TRUE, '', :nowMs)", {
      ...{ vessel, person, me, nowMs },
    });
    endTies(asked, "shutOut", { vessel });
  }
}

/** Who was aboard until the crew's key changed goes on; anybody else sees what is from then on. */
export function beginStay(vessel: string, account: string, { db }: Asked): void {
  const values = { vessel, account };
  db.run(
    `UPDATE crew_stays SET until_at = NULL, has_left = FALSE WHERE vessel = :vessel AND account = :account AND NOT is_kept
      AND until_at = (SELECT era_at FROM boats WHERE vessel = :vessel)`,
    values,
  );
  db.run(
    `INSERT INTO crew_stays SELECT vessel, :account, era_at, NULL, FALSE, NULL, FALSE FROM boats WHERE vessel = :vessel AND NOT EXISTS (
      SELECT 1 FROM crew_stays AS stay WHERE stay.vessel = :vessel AND stay.account = :account AND stay.until_at IS NULL)
    ON CONFLICT DO UPDATE SET until_at = NULL, has_left = FALSE`,
    values,
  );
}

/** A device that lost its seat, however long it slept, and has the crew's present key, unless its person left. The owner's stay. */
export const hasSeatStill = (claim: Claim, asked: Asked): boolean =>
  isCrewsProof(claim, asked) &&
  asked.db.get<{ isStill: number }>(
    `SELECT NOT has_left AS isStill FROM boats JOIN crew_stays USING (vessel)
    WHERE vessel = :vessel AND owner IS NOT :me AND account = :me ORDER BY from_at DESC LIMIT 1`,
    { vessel: claim.p_vessel, me: asked.me },
  )?.isStill === 1;

/** This device, signed in to this account. */
export const hasSeatAt = (
  { p_vessel, p_device }: { readonly p_vessel: string; readonly p_device: string },
  { db, me }: Asked,
): boolean =>
  db.get("SELECT 1 FROM seats WHERE vessel = :p_vessel AND device = :p_device AND account = :me", {
    ...{ p_vessel, p_device, me },
  }) !== undefined;

/** `p_topic`: "boat-" and the vessel. */
export const hasSeat = ({ p_topic }: { readonly p_topic: string }, { db, me }: Asked): boolean =>
  db.get("SELECT 1 FROM seats WHERE 'boat-' || vessel = :p_topic AND account = :me", { p_topic, me }) !== undefined;

/** What a crew wrote and read is for those who were aboard then, while they still are, and for who sold the boat since. */
export const wasAboard = (vessel: string, atMs: string): string =>
  `EXISTS (SELECT 1 FROM crew_stays WHERE crew_stays.vessel = ${vessel} AND crew_stays.account = :me
    AND ${atMs} >= from_at AND (until_at IS NULL OR ${atMs} < until_at)
    AND (is_kept OR crew_stays.vessel IN ${MY_BOATS}))`;

/** What an account has of a boat says something of her only if it is or was of her crew. Both are columns of an outer table. */
export const wasOfCrew = (vessel: string, account: string): string =>
  `EXISTS (SELECT 1 FROM crew_stays WHERE crew_stays.vessel = ${vessel} AND crew_stays.account = ${account})`;

/**
 * Whoever is aboard hands in what her crew wrote. Of who has left since, what they wrote before that, and only by mates of
 * that time: nobody else learns that they were aboard.
 */
export const mayPassOn = (
  line: { readonly vessel: string; readonly sender: string; readonly sentMs: number },
  asked: Asked,
): boolean =>
  isAboard(line.vessel, asked) &&
  asked.db.get(
    `SELECT 1 FROM crew_stays AS theirs JOIN crew_stays AS mine
      ON mine.vessel = theirs.vessel AND mine.account = :me AND mine.until_at IS NULL
    WHERE theirs.vessel = :vessel AND theirs.account = :sender AND NOT theirs.is_kept
      AND (theirs.until_at IS NULL OR (:sentMs >= mine.from_at AND :sentMs < theirs.until_at))`,
    { ...line, me: asked.me },
  ) !== undefined;

/** What an account calls a boat: her name, or the one that she had as it was aboard last. Both are columns of an outer table. */
export const nameKnownTo = (account: string, vessel: string): string =>
  `(SELECT coalesce(stay.boat_name, called.name) FROM crew_stays AS stay LEFT JOIN boats AS called ON called.vessel = stay.vessel
    WHERE stay.vessel = ${vessel} AND stay.account = ${account} ORDER BY stay.until_at IS NOT NULL, stay.until_at DESC LIMIT 1)`;

export const hasCrewsPast = (vessel: string, { db, me }: Asked): boolean =>
  db.get("SELECT 1 FROM crew_stays WHERE vessel = :vessel AND account = :me AND is_kept", { vessel, me }) !== undefined;
