// Calls a procedure by its name. The procedures themselves stand in `calls/`.
import { createHash } from "node:crypto";
import { isRecord, parseJson } from "../../src/json.ts";
import { perform, type Services } from "./asked.ts";
import { VainTry } from "./limits.ts";
import { badRequest } from "./refusal.ts";
import type { Call } from "./subject.ts";

/**
 * One row for each account and question, the question as a hash and the answer as JSON text.
 */
export const ANSWERS_SCHEMA = [
  `CREATE TABLE answers (account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, asked TEXT NOT NULL,
    answer TEXT NOT NULL, at INTEGER NOT NULL, PRIMARY KEY (account, asked)) STRICT`,
];

/** What a device could not send for longer than this is done again. */
const ANSWER_KEPT_MS = 30 * 86_400_000;

export function callProcedure(name: string, call: Call, args: unknown, me: string | null, services: Services): unknown {
  if (!isRecord(args)) throw badRequest("The arguments are no record");
  try {
    return answerOf(name, call, args, me, services);
  } catch (error) {
    // Counted out here, after `perform` has ended with the error, because a count made inside
    // would be taken back with the rest. The error goes on to the caller either way.
    if (error instanceof VainTry && me !== null) error.count({ db: services.db, me, nowMs: services.now() });
    throw error;
  }
}

function answerOf(name: string, call: Call, args: object, me: string | null, services: Services): unknown {
  return perform(services, me, (asked) => {
    if (me === null || !call.answersOnce) return call.answer(args, asked);
    const { db, nowMs } = asked;
    // The hash covers the text of the arguments, so their order matters: {a: 1, b: 2} and {b: 2,
    // a: 1} are two questions.
    const key = createHash("sha256")
      .update(`${name} ${JSON.stringify(args)}`)
      .digest("base64url");
    const first = db.get<{ answer: string }>("SELECT answer FROM answers WHERE account = :me AND asked = :key", {
      me,
      key,
    });
    if (first) return parseJson(first.answer);
    // JSON has no text for undefined, and the column must not be null; so no answer is kept as
    // "null". A call that throws keeps nothing and is tried anew next time.
    const answer = call.answer(args, asked) ?? null;
    // Clears old answers of this account alone, whenever it keeps a new one.
    db.run("DELETE FROM answers WHERE account = :me AND at < :until", { me, until: nowMs - ANSWER_KEPT_MS });
    db.run("INSERT INTO answers VALUES (:me, :key, :answer, :nowMs)", {
      me,
      key,
      answer: JSON.stringify(answer),
      nowMs,
    });
    return answer;
  });
}
