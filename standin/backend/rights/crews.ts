// Who is aboard a boat, and was: devices have seats by a proof that only her crew can make. It changes with the crew's key.
import { PUBLISHED_DEVICES_MAX } from "../../../src/watch/crew/boatLive/publishedCrew.ts";
import type { Asked } from "../asked.ts";
import { MY_BOATS } from "./flotillas.ts";
import { endTies } from "./ties.ts";

const TOLD_AT_ONCE_MS = 60_000;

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
 * Her buyer may go on with the key of the crew that he was of. Who sold her has it still, and is aboard again only with a
 * device of which that crew tells since, and that was not of it then: nobody may have taken that one off.
 */
const isCrewsProof = ({ p_vessel, p_device, p_proof }: Claim, asked: Asked): boolean => {
  const { db, me } = asked;
  const values = { p_vessel, p_proof };
  const isThis = "vessel = :p_vessel AND proof = :p_proof";
  const isOne = db.get(
    `SELECT 1 FROM crew_proofs WHERE ${isThis} AND NOT is_over
      AND NOT EXISTS (SELECT 1 FROM known_proofs WHERE ${isThis} AND account = :me AND is_lost)`,
    { ...values, me },
  );
  if (!isOne) return false;
  if (!db.get(`SELECT 1 FROM sold_proofs WHERE ${isThis}`, values) || !hasCrewsPast(p_vessel, asked)) return true;
  const told = db.get(
    `SELECT 1 FROM boat_live, json_tree(crew) AS told WHERE vessel = :p_vessel AND told.key = 'device' AND atom = :p_device
      AND NOT EXISTS (SELECT 1 FROM sold_devices WHERE vessel = :p_vessel AND device = :p_device)
      AND NOT EXISTS (SELECT 1 FROM seats WHERE seats.vessel = :p_vessel AND seats.device = :p_device AND account <> :me)`,
    { p_vessel, p_device, me },
  );
  return told !== undefined;
};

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
 * Who has the crew's proof is of the crew, and who looks after the boat may bring a new one. One that nobody is aboard of
 * and nobody owns is anybody's, without what others have of her (`wasOfCrew`). "gone": her id is never given to them again.
 */
export function mayClaim(claim: Claim, asked: Asked): boolean | "gone" {
  if (isGone(claim.p_vessel, asked)) return "gone";
  const may = isCrewsProof(claim, asked) || (looksAfter(claim.p_vessel, asked) ?? true);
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
  /** Somebody of the crew brought it with another device, and nobody has followed: it ends with the crew's own. */
  readonly is_beside: number;
}

const keyOf = (vessel: string, proof: string, { db }: Asked): Key | undefined =>
  db.get<Key>("SELECT crew, is_over, is_beside FROM crew_proofs WHERE vessel = :vessel AND proof = :proof", {
    ...{ vessel, proof },
  });

/** No crew of hers has it now, as far as was told. */
export const isNewKey = ({ p_vessel, p_proof }: Claim, asked: Asked): boolean =>
  keyOf(p_vessel, p_proof, asked)?.is_over !== 0;

/** Of which crew the account is with another device. Her owner alone begins a new one on a boat that has one. */
const crewBeside = (vessel: string, { db, me }: Asked): string | undefined =>
  db.get<{ crew: string }>(
    `SELECT crew FROM seats JOIN crew_proofs USING (vessel, proof) JOIN boats USING (vessel)
    WHERE vessel = :vessel AND seats.account = :me AND owner IS NOT :me ORDER BY is_over, is_beside LIMIT 1`,
    { vessel, me },
  )?.crew;

/**
 * `before`: the key from which a device changes that looks after the boat, and takes its crew along; null: it doesn't. A key
 * that ended returns only with a device whose own still counts: any other is late.
 */
function bringKey({ p_vessel, p_proof }: Claim, before: string | null, asked: Asked): void {
  const known = keyOf(p_vessel, p_proof, asked);
  // Whoever got the boat may be aboard by a key from before that.
  const left = before === null ? null : (keyOf(p_vessel, before, asked) ?? { crew: before, is_over: 0, is_beside: 0 });
  if (known && (left?.is_over !== 0 || (known.is_over === 1 && known.crew !== left.crew))) return;
  const beside = left ? undefined : crewBeside(p_vessel, asked);
  const crew = known?.crew ?? left?.crew ?? beside ?? p_proof;
  const isBeside = left ? left.is_beside === 1 || left.crew !== crew : beside !== undefined;
  asked.db.run(
    `INSERT INTO crew_proofs VALUES (:p_vessel, :p_proof, FALSE, FALSE, :crew, :isBeside)
    ON CONFLICT DO UPDATE SET is_over = FALSE, has_lost_id = FALSE, is_beside = is_beside AND excluded.is_beside`,
    { p_vessel, p_proof, crew, isBeside },
  );
  if (before === null || !left) return;
  endTies(asked, "newKey", {
    ...{ vessel: p_vessel, proof: p_proof, before, crew: left.crew, isCrews: left.is_beside === 0 },
  });
}

/** Of a boat that is there. */
export function takeSeat(claim: SeatClaim, asked: Asked): void {
  const { db, me, nowMs } = asked;
  const { p_vessel, p_device, p_proof, p_captain } = claim;
  const values = { p_vessel, p_device, p_proof, me, nowMs };
  const seat = db.get<{ proof: string }>(
    "SELECT proof FROM seats WHERE vessel = :p_vessel AND device = :p_device AND account = :me",
    values,
  );
  const { since } = db.get<{ since: number | null }>(
    "SELECT min(since) AS since FROM seats WHERE vessel = :p_vessel AND account = :me",
    values,
  ) ?? { since: null };
  const hasChanged = seat !== undefined && seat.proof !== p_proof && looksAfter(p_vessel, asked) === true;
  bringKey(claim, hasChanged ? seat.proof : null, asked);
  db.run("INSERT OR REPLACE INTO seats VALUES (:p_vessel, :p_device, :me, :p_captain, :since, :p_proof)", {
    ...{ ...values, p_captain, since: since ?? nowMs },
  });
  db.run(
    `DELETE FROM late_seats WHERE vessel = :p_vessel AND device = :p_device AND account = :me
      AND :p_proof NOT IN (SELECT proof FROM known_proofs WHERE vessel = :p_vessel AND account = :me)`,
    values,
  );
  db.run("UPDATE known_proofs SET is_lost = FALSE WHERE vessel = :p_vessel AND account = :me AND is_lost", values);
  db.run("INSERT OR IGNORE INTO known_proofs VALUES (:p_vessel, :p_proof, :me, FALSE)", values);
  beginStay(p_vessel, me, asked);
  asked.readmit();
  // A device tells of a new key and of the crew at once, and either may be heard first.
  const told = db.get<{ crew: string }>(
    `SELECT crew FROM boat_live WHERE vessel = :p_vessel AND device = :p_device AND account = :me AND crew IS NOT NULL
      AND saved_at > :nowMs - ${TOLD_AT_ONCE_MS}`,
    values,
  );
  if (told) hearCrew(p_vessel, p_device, told.crew, asked);
}

/**
 * A device with its crew's present key tells which devices are of it, also those that are silent. Whoever has not followed to
 * that key, and has none among them, was taken off. `crew`: as the device told it.
 */
export function hearCrew(vessel: string, device: string, crew: string, asked: Asked): void {
  const { db, me } = asked;
  const devices = db
    .all<{ atom: unknown }>("SELECT atom FROM json_tree(:crew) WHERE key = 'device'", { crew })
    .map(({ atom }) => atom);
  // The list may be cut there.
  if (!devices.includes(device) || devices.length >= PUBLISHED_DEVICES_MAX) return;
  const takenOff = db.all<{ person: string }>(
    `SELECT late.account AS person FROM seats JOIN late_seats AS late ON late.vessel = seats.vessel AND next_proof = proof
    WHERE seats.vessel = :vessel AND seats.device = :device AND seats.account = :me
      AND late.account IS NOT (SELECT owner FROM boats WHERE vessel = :vessel)
      AND late.account NOT IN (SELECT account FROM known_proofs WHERE vessel = :vessel AND proof = next_proof)
      AND late.account IN (SELECT account FROM known_proofs WHERE vessel = :vessel AND NOT is_lost)
    GROUP BY late.account HAVING NOT max(late.device IN (SELECT value FROM json_each(:devices)))`,
    { vessel, device, me, devices: JSON.stringify(devices) },
  );
  for (const { person } of takenOff) endTies(asked, "takenOff", { vessel, person });
}

/** Who was aboard until the crew's key changed goes on; anybody else sees what is from then on. */
export function beginStay(vessel: string, account: string, { db }: Asked): void {
  const values = { vessel, account };
  db.run(
    `UPDATE crew_stays SET until_at = NULL WHERE vessel = :vessel AND account = :account AND NOT is_kept
      AND until_at = (SELECT era_at FROM boats WHERE vessel = :vessel)`,
    values,
  );
  db.run(
    `INSERT INTO crew_stays SELECT vessel, :account, era_at, NULL, FALSE, NULL FROM boats WHERE vessel = :vessel AND NOT EXISTS (
      SELECT 1 FROM crew_stays AS stay WHERE stay.vessel = :vessel AND stay.account = :account AND stay.until_at IS NULL)
    ON CONFLICT DO UPDATE SET until_at = NULL`,
    values,
  );
}

/** A device that lost its seat as the crew's key changed, however often, and has the present one. Not the owner's: those stay. */
export const hasSeatStill = (claim: Claim, asked: Asked): boolean =>
  isCrewsProof(claim, asked) &&
  asked.db.get(
    `SELECT 1 FROM boats WHERE vessel = :vessel AND owner IS NOT :me AND vessel IN (
      SELECT vessel FROM crew_stays WHERE account = :me AND until_at IS NULL
      UNION ALL SELECT vessel FROM late_seats WHERE account = :me)`,
    { vessel: claim.p_vessel, me: asked.me },
  ) !== undefined;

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
