// Files of accounts: photos, attachments, the places of an area. The bytes lie in files named by their SHA-256, so that a
// client's path never becomes one on this computer.
import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { isSeal, sealOf } from "../accounts/tokens.ts";
import { badRequest, notThere, Refusal } from "../refusal.ts";
import type { Database } from "./database.ts";

export const FILES_SCHEMA = [
  `CREATE TABLE files (bucket TEXT NOT NULL, path TEXT NOT NULL, sha256 TEXT NOT NULL, type TEXT NOT NULL,
    owner TEXT REFERENCES accounts ON DELETE CASCADE, at INTEGER NOT NULL, PRIMARY KEY (bucket, path)) STRICT;
  CREATE INDEX files_by_content ON files (sha256)`,
];

export interface StoredFile {
  readonly type: string;
  readonly bytes: Buffer;
}

/** By its first bytes, whatever it is called. */
export const jpegType = (_: string, bytes: Uint8Array): string | null =>
  bytes[0] === 0xff && bytes[1] === 0xd8 && bytes[2] === 0xff ? "image/jpeg" : null;

const PATH = /^(?!\.)[\w.-]+(?:\/(?!\.)[\w.-]+)*$/;
const PATH_MAX = 200;
/** Bytes are written before the row that names them. */
const SETTLED_MS = 60_000;

export class Files {
  private readonly db: Database;
  private readonly folder: string;
  private readonly secret: string;
  private readonly now: () => number;

  constructor(db: Database, folder: string, secret: string, now: () => number) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.db = db;
    this.folder = folder;
    this.secret = secret;
    this.now = now;
    this.sweep();
  }

  /** Never over another one. The file goes with its owner's account. */
  put(bucket: string, path: string, { type, bytes }: StoredFile, owner: string | null): void {
    if (!PATH.test(path) || path.length > PATH_MAX) throw badRequest("Not a path");
    const sha256 = createHash("sha256").update(bytes).digest("hex");
    if (this.has(bucket, path)) throw new Refusal(409, "23505", "The resource already exists");
    const place = join(this.folder, sha256);
    writeFileSync(`${place}.next`, bytes, { mode: 0o600 });
    renameSync(`${place}.next`, place);
    this.db.run("INSERT INTO files VALUES (:bucket, :path, :sha256, :type, :owner, :now)", {
      ...{ bucket, path, sha256, type, owner, now: this.now() },
    });
  }

  has(bucket: string, path: string): boolean {
    return this.db.get("SELECT 1 FROM files WHERE bucket = :bucket AND path = :path", { bucket, path }) !== undefined;
  }

  read(bucket: string, path: string): StoredFile {
    const file = this.db.get<{ sha256: string; type: string }>(
      "SELECT sha256, type FROM files WHERE bucket = :bucket AND path = :path",
      { bucket, path },
    );
    if (!file) throw notThere("This file");
    return { type: file.type, bytes: readFileSync(join(this.folder, file.sha256)) };
  }

  remove(bucket: string, path: string): void {
    this.db.run("DELETE FROM files WHERE bucket = :bucket AND path = :path", { bucket, path });
  }

  /** Opens this file to whoever has it, for so long. `account`: for whom; null: for anybody. */
  tokenFor(bucket: string, path: string, seconds: number, account: string | null = null): string {
    const head = `${Math.floor(this.now() / 1000 + seconds)}.${account ?? ""}`;
    return `${head}.${sealOf(`${head} ${bucket}/${path}`, this.secret).toString("base64url")}`;
  }

  /** For whom the token was made; nothing when it does not open the file. */
  openerOf(token: string, bucket: string, path: string): { readonly account: string | null } | null {
    const [until = "", account = "", seal = ""] = token.split(".");
    const isGood =
      isSeal(seal, `${until}.${account} ${bucket}/${path}`, this.secret) && Number(until) * 1000 > this.now();
    return isGood ? { account: account || null } : null;
  }

  /** Bytes that no row names any more, or that none ever did. */
  private sweep(): void {
    const named = new Set(
      this.db.all<{ sha256: string }>("SELECT DISTINCT sha256 FROM files").map((row) => row.sha256),
    );
    for (const name of readdirSync(this.folder)) {
      const path = join(this.folder, name);
      if (!named.has(name) && Date.now() - statSync(path).mtimeMs > SETTLED_MS) rmSync(path);
    }
  }
}
