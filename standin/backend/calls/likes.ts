// Who likes what.
import { flag, oneOf, uuid } from "../arguments.ts";
import type { Asked } from "../asked.ts";
import { seesThing } from "../rights.ts";
import { call, type Subject } from "../subject.ts";

/**
 * One list serves both the type and the check of arguments at run time, so a kind added here is
 * known to both.
 */
const LIKED = ["photo", "review", "post", "log"] as const;
export type LikedKind = (typeof LIKED)[number];
const likedKind = oneOf(...LIKED);

/**
 * The primary key allows one like per account and thing, so own is 0 or 1. Three likes with one's
 * own among them give likes 3 and liked true.
 */
export function likesOf({ db, me }: Asked, kind: LikedKind, id: string): { likes: number; liked: boolean } {
  const { n, own } = db.get<{ n: number; own: number }>(
    "SELECT count(*) AS n, count(*) FILTER (WHERE account = :me) AS own FROM likes WHERE kind = :kind AND id = :id",
    { kind, id, me },
  ) ?? { n: 0, own: 0 };
  return { likes: n, liked: own === 1 };
}

export const likes: Subject = {
  schema: [
    `CREATE TABLE likes (kind TEXT NOT NULL, id TEXT NOT NULL,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, PRIMARY KEY (kind, id, account)) STRICT`,
  ],
  calls: {
    like: call({ p_kind: likedKind, p_id: uuid, p_on: flag }, seesThing, ({ p_kind, p_id, p_on }, { db, me }) => {
      // Repeating a call changes nothing: a second like is ignored by the key, and removing an
      // absent one deletes no row.
      const values = { p_kind, p_id, me };
      if (p_on) db.run("INSERT OR IGNORE INTO likes VALUES (:p_kind, :p_id, :me)", values);
      else db.run("DELETE FROM likes WHERE kind = :p_kind AND id = :p_id AND account = :me", values);
    }),
  },
};
