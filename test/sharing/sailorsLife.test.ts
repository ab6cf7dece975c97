/*
 * Runs the made-up life with two seeds against the backend as it is and expects no failure, then
 * against backends that a spoil function damages after each step and expects the failure that fits
 * the damage. The second part shows that the checks used in the first can fail at all.
 */
import { expect, test } from "vitest";
import { type Spoil, sailorsLife } from "./sailorsLife.ts";

const STEPS = 40;

test.each([1, 2])("everybody learns exactly what the rules allow, seed %i", { timeout: 240_000 }, async (seed) => {
  const { failure } = await sailorsLife(seed, STEPS);
  // The steps come first and the message last, so the error reads as the story that led to it.
  if (failure) throw new Error([...failure.steps, failure.message].join("\n"));
});

/** Seats that were there once are there again, as if none ever ended. */
function keptSeats(): Spoil {
  // Kept outside the returned function, so seats are remembered from step to step, and over the
  // seeds tried for that case.
  const known = new Map<string, Readonly<Record<string, string | number>>>();
  return ({ db }) => {
    for (const seat of db.all<Record<string, string | number>>("SELECT * FROM seats")) {
      known.set(`${seat.vessel} ${seat.device}`, seat);
    }
    for (const seat of known.values()) {
      // The select finds nothing where the boat or the account is gone, and a seat still there is
      // ignored, so only ended seats come back.
      db.run(
        `INSERT OR IGNORE INTO seats SELECT vessel, :device, accounts.id, :captain, :since, :proof FROM boats, accounts
        WHERE vessel = :vessel AND accounts.id = :account`,
        seat,
      );
    }
    db.run("UPDATE crew_stays SET until_at = NULL");
  };
}

// With a seed from which on it is soon found.
test.each<[string, Spoil, number, RegExp]>([
  [
    "keeps the seats of who was taken off a crew",
    keptSeats(),
    1,
    /learns .*"kind":"place".* by boat_instrument_history/,
  ],
  [
    "lets who was taken off one crew of a boat come back by the key of another",
    ({ db }) => void db.run("DELETE FROM crew_words WHERE word = 'off'"),
    4,
    /comes aboard .* by an old key/,
  ],
  [
    "ends the seats of who sleeps while a crew's key changes",
    ({ db }) =>
      void db.run(`DELETE FROM seats WHERE (vessel, proof) IN (SELECT vessel, proof FROM crew_proofs WHERE is_over)
        AND account IS NOT (SELECT owner FROM boats WHERE boats.vessel = seats.vessel)`),
    5,
    /does not learn .*"kind":"(?:place|line)"/,
  ],
  [
    "makes a captain of everybody aboard",
    ({ db }) => void db.run("UPDATE seats SET captain = TRUE"),
    1,
    /sends set_boat_about .* is told .*Forged/,
  ],
  [
    "shows by a live link a boat that it is not for",
    ({ db }) =>
      void db.run(`UPDATE live_links SET (vessel, account) =
        (SELECT vessel, owner FROM boats WHERE owner IS NOT NULL ORDER BY vessel LIMIT 1)`),
    3,
    /nobody learns .*"kind":"place".* by live_view/,
  ],
  [
    "gives a boat's past to whoever comes aboard",
    ({ db }) => void db.run("UPDATE OR IGNORE crew_stays SET from_at = 0"),
    5,
    /learns .*"kind":"(?:place|line)"/,
  ],
])("a backend that %s is found out", { timeout: 240_000 }, async (_, spoil, first, message) => {
  const messages: string[] = [];
  // With 4 as the first it tries seeds 4 to 9 at most and stops at the first message that fits; a
  // failure of another kind does not count.
  for (let seed = first; seed < first + 6 && !messages.some((one) => message.test(one)); seed += 1) {
    messages.push((await sailorsLife(seed, STEPS, spoil)).failure?.message ?? "");
  }
  expect(messages).toContainEqual(expect.stringMatching(message));
});
