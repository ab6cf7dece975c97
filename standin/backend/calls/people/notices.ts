// News for an account: what others did that concerns it.

import { randomUUID } from "node:crypto";
import { parseJson } from "../../../../src/json.ts";
import { list, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { tellDelta } from "../../deltas.ts";
import { faceOf, notBlocked, signedIn, standingTo } from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";

const SHOWN_MAX = 100;

export interface Notice {
  /** Such as "place_approved"; the page drops kinds that it does not know. */
  readonly kind: string;
  /** What an answer is sent for, such as a suggestion's id. */
  readonly ref?: string;
  /** The reason for a decision. */
  readonly why?: string;
  /** "waiting" while an answer is due. */
  readonly state?: string;
  /** What it is about: `place`, `suggestion`, `rating` and the like. */
  readonly subject?: object;
}

/** From the caller, or from the backend itself. Nobody has news of a person with whom there is a block. */
export function addNotice(asked: Asked<string | null>, account: string, notice: Notice): void {
  const { db, me: actor, nowMs: at } = asked;
  if (actor !== null && standingTo(asked, account) === "blocked") return;
  const { kind, ref = null, why = null, state = null, subject = {} } = notice;
  db.run(
    `INSERT INTO notices (id, account, actor, kind, ref, why, state, subject, at)
    VALUES (:id, :account, :actor, :kind, :ref, :why, :state, :subject, :at)`,
    { id: randomUUID(), account, actor, kind, ref, why, state, subject: JSON.stringify(subject), at },
  );
  tellNotices(asked, account);
}

/** An answer was given, on whatever device; null: there is nothing to answer any more. */
export function settleNotices(asked: Asked<string | null>, ref: string, state: string | null): void {
  const { db } = asked;
  const these = "ref = :ref AND state = 'waiting'";
  const accounts = db.all<{ account: string }>(`SELECT DISTINCT account FROM notices WHERE ${these}`, { ref });
  if (state === null) db.run(`DELETE FROM notices WHERE ${these}`, { ref });
  else db.run(`UPDATE notices SET state = :state WHERE ${these}`, { ref, state });
  for (const { account } of accounts) tellNotices(asked, account);
}

const tellNotices = (asked: Asked<string | null>, account: string): void =>
  tellDelta(asked, account, { family: "records", stream: "notices", data: null });

interface Row
  extends Record<"id" | "kind", string>,
    Record<"ref" | "why" | "state" | "actor" | "name" | "face", string | null> {
  readonly at: number;
  readonly read: number;
  readonly subject: string;
}

/** Asks what cannot be answered while there is a block. */
const IS_FUTILE = `kind = 'friend_request' AND state IS 'waiting' AND NOT ${notBlocked("notices.actor")}`;

export const notices: Subject = {
  schema: [
    `CREATE TABLE notices (id TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      actor TEXT REFERENCES accounts ON DELETE CASCADE, kind TEXT NOT NULL, ref TEXT, why TEXT, state TEXT,
      subject TEXT NOT NULL, at INTEGER NOT NULL, read INTEGER NOT NULL DEFAULT FALSE) STRICT;
    CREATE INDEX notices_by_account ON notices (account, at)`,
  ],
  calls: {
    notices: call({}, signedIn, (_, { db, me }) =>
      db
        .all<Row>(
          `SELECT notices.*, display_name AS name, ${faceOf("actor")} AS face FROM notices LEFT JOIN profiles
            ON profiles.id = actor AND ${notBlocked("notices.actor")}
          WHERE account = :me AND NOT (${IS_FUTILE}) ORDER BY at DESC, notices.rowid DESC LIMIT ${SHOWN_MAX}`,
          { me },
        )
        .map(({ id, kind, ref, why, at, read, state, subject, actor, name, face }) => ({
          ...{ id, kind, ref, why, at, state, read: read === 1, subject: parseJson(subject) },
          actor: actor === null || name === null ? null : { id: actor, name, photo: face },
        })),
    ),
    notices_read: call({ p_ids: list(uuid, 1000) }, signedIn, ({ p_ids }, { db, me }) => {
      db.run("UPDATE notices SET read = TRUE WHERE account = :me AND id IN (SELECT value FROM json_each(:ids))", {
        ...{ me, ids: JSON.stringify(p_ids) },
      });
    }),
  },
};
