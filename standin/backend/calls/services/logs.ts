// Uploaded instrument logs: each is taken range by range, and counts up to where its bytes are proven to be the device's.
import { createHash, randomUUID } from "node:crypto";
import { parseJson, recordOf } from "../../../../src/json.ts";
import { json, matching, oneOf, optional, record, text, whole } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { notAllowed, Refusal } from "../../refusal.ts";
import type { ServiceAnswer, Subject } from "../../subject.ts";

const RANGE_MAX_BYTES = 64 * 1024 * 1024;
const URL_LIFE_S = 3600;
const BUCKET = "logs";

const digest = matching(/^[0-9a-f]{64}$/);
const readControl = record({
  device_id: text(100),
  kind: oneOf("nmea", "alarm-log", "tape"),
  day: text(100),
  segment: optional(text(100)),
  op: oneOf("status", "plan", "commit"),
  offset: optional(whole(0, 1e12)),
  length: optional(whole(1, RANGE_MAX_BYTES)),
  meta: optional(json(5000)),
});
const readMeta = record({ prefixSha256: digest, sha256: digest, endSha256: digest });

/**
 * `offset` is how many bytes from the start are proven, and `sha256` is the digest of exactly
 * these bytes. The two change together.
 */
interface Source {
  readonly id: string;
  readonly offset: number;
  readonly sha256: string;
}

/**
 * Feeds the parts one after another, which gives the digest of the joined bytes without joining
 * them. With no parts it is the digest of nothing, which a new source starts with.
 */
const sha256 = (parts: readonly Uint8Array[], form: "hex" | "base64" = "hex"): string => {
  const hash = createHash("sha256");
  for (const part of parts) hash.update(part);
  return hash.digest(form);
};

const wrongRange = (why: string): Refusal => new Refusal(409, "P0001", why, "stale");
/**
 * Each range is a file named after its first byte: ranges of 1000 and 500 bytes lie at "/0" and
 * "/1000" below the source's id.
 */
const pathOf = (source: string, offset: number): string => `${source}/${offset}`;

/**
 * Finds the source or starts it at offset 0. The random id counts just when the row is new;
 * otherwise the insert does nothing and the query finds the old row by its five other columns. A
 * missing segment is stored as an empty text, because SQLite treats NULLs in a UNIQUE rule as
 * different from each other.
 */
function sourceOf({ db, me }: Asked<string | null>, control: ReturnType<typeof readControl>): Source {
  const { device_id, kind, day, segment } = control;
  const values = { id: randomUUID(), me, device_id, kind, day, segment: segment ?? "", none: sha256([]) };
  db.run(
    `INSERT INTO log_sources VALUES (:id, :me, :device_id, :kind, :day, :segment, 0, :none) ON CONFLICT DO NOTHING`,
    values,
  );
  const source = db.get<Source>(
    `SELECT id, offset, sha256 FROM log_sources WHERE account = :me AND device = :device_id AND kind = :kind
    AND day = :day AND segment = :segment`,
    values,
  );
  if (!source) throw notAllowed();
  return source;
}

const ackOf = ({ offset, sha256: held }: Pick<Source, "offset" | "sha256">) => ({ ack: { offset, sha256: held } });

/** Every byte up to here, read back. */
function bytesBefore({ db, files }: Asked<string | null>, source: string, end: number): Buffer[] {
  // Sorts by the number behind the slash: as text, "1000" would come before "200" and the digest
  // would be wrong. Ranges that begin at `end` or later are left out, as they do not belong to
  // what is being proven.
  return db
    .all<{ path: string }>(
      `SELECT path FROM files WHERE bucket = '${BUCKET}' AND path LIKE :source || '/%'
      ORDER BY CAST(substr(path, length(:source) + 2) AS INTEGER)`,
      { source },
    )
    .filter(({ path }) => Number(path.slice(source.length + 1)) < end)
    .map(({ path }) => files.read(BUCKET, path).bytes);
}

function answerControl(body: Buffer, origin: string, asked: Asked<string | null>): unknown {
  const control = readControl(parseJson(body.toString("utf8")), "");
  const source = sourceOf(asked, control);
  // "status" needs no range and no digests, so it is answered before those are demanded.
  if (control.op === "status") return ackOf(source);
  const { offset, length } = control;
  const meta = readMeta(recordOf(control.meta), "meta");
  if (offset === null || length === null) throw wrongRange("No range");
  // The answer to a commit may have been lost. With a range of 1000 bytes from 0 and a source that
  // already stands at 1000 with the same end digest, the device gets its answer again instead of a
  // refusal.
  if (source.offset === offset + length && source.sha256 === meta.endSha256) return ackOf(source);
  // A range has to begin exactly where the proven bytes end, and the device must have the same
  // bytes before it. So there are no gaps, and a log that was begun anew on the device is not
  // mixed with the old one.
  if (source.offset !== offset || source.sha256 !== meta.prefixSha256)
    throw wrongRange("The range does not go on here");
  const path = pathOf(source.id, offset);
  if (control.op === "plan") {
    // The file may be there from an upload that was not committed. If its bytes are the announced
    // ones, the device can go straight to the commit. Otherwise it has to go, because the upload
    // does not overwrite a file that exists.
    if (asked.files.has(BUCKET, path)) {
      if (sha256([asked.files.read(BUCKET, path).bytes]) === meta.sha256) return { stored: true };
      asked.files.remove(BUCKET, path);
    }
    const query = new URLSearchParams({ path, token: asked.files.tokenFor(BUCKET, path, URL_LIFE_S) });
    return { url: `${origin}logs/range?${query}`, headers: { "content-type": "application/octet-stream" } };
  }
  // Without the file of this range the list stays empty. The sum is then 0, which cannot equal
  // offset plus length, as a length is at least 1, so the commit is refused.
  const held = asked.files.has(BUCKET, path) ? bytesBefore(asked, source.id, offset + length) : [];
  // Counts and hashes the stored bytes from the very start rather than believing the device. With
  // 1000 proven bytes and a range of 500, the files must add up to 1500 and give `endSha256`.
  const next = { offset: held.reduce((sum, part) => sum + part.length, 0), sha256: sha256(held) };
  if (next.offset !== offset + length || next.sha256 !== meta.endSha256) throw wrongRange("These are other bytes");
  // The one place where a source moves on, after all checks. A refused commit leaves the old
  // offset and digest in force.
  asked.db.run("UPDATE log_sources SET offset = :offset, sha256 = :sha256 WHERE id = :id", { ...next, id: source.id });
  return ackOf(next);
}

/**
 * Files have no reference to their source, so the trigger removes them with it. It also runs when
 * a deleted account takes its sources along.
 */
export const logs: Subject = {
  schema: [
    `CREATE TABLE log_sources (id TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      device TEXT NOT NULL, kind TEXT NOT NULL, day TEXT NOT NULL, segment TEXT NOT NULL, offset INTEGER NOT NULL,
      sha256 TEXT NOT NULL, UNIQUE (account, device, kind, day, segment)) STRICT;
    CREATE TRIGGER files_of_logs AFTER DELETE ON log_sources BEGIN
      DELETE FROM files WHERE bucket = '${BUCKET}' AND path LIKE OLD.id || '/%';
    END`,
  ],
  services: {
    "POST logs": { answer: ({ body, origin }, asked) => ({ json: answerControl(body, origin, asked) }) },
    /** The address that a plan named; its token is the proof. */
    "PUT logs/range": {
      isOpen: true,
      maxBytes: RANGE_MAX_BYTES,
      answer({ query, headers, body }, { files }): ServiceAnswer {
        const [path, token] = [query.get("path") ?? "", query.get("token") ?? ""];
        // The token has to fit this very path, so it cannot be used to write another range.
        if (!files.openerOf(token, BUCKET, path)) throw notAllowed();
        // The header holds the digest in base64, unlike the hexadecimal ones of the control
        // messages. It is compared before anything is stored, so a broken transfer leaves no file
        // behind.
        if (headers["x-amz-checksum-sha256"] !== sha256([body], "base64")) {
          throw new Refusal(400, "BadDigest", "The bytes are not those of the checksum");
        }
        // A repeated upload is answered like the first and leaves the stored bytes alone. Nothing
        // counts yet: that takes the commit.
        if (!files.has(BUCKET, path)) files.put(BUCKET, path, { type: "application/octet-stream", bytes: body }, null);
        return { json: null };
      },
    },
    "DELETE logs": {
      answer(_, { db, me }): ServiceAnswer {
        // Deleting the rows is enough, as the trigger takes care of the files.
        db.run("DELETE FROM log_sources WHERE account = :me", { me });
        return { json: null };
      },
    },
  },
};
