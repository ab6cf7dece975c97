// Takes over the accounts that an earlier build kept in a JSON file, once.
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../../src/errorMessage.ts";
import { asText, isRecord, type JsonRecord, listOf, parseJson, recordOf, recordsOf } from "../../../src/json.ts";
import type { Database, SqlValues } from "../store/database.ts";

/** Before anything else is kept in a new database. What no longer fits is left out. */
export function takeOldAccounts(db: Database, folder: string): void {
  const path = join(folder, "accounts.json");
  // The constructor of Accounts stores its secrets, so this has to run before one is made. After
  // that the table has rows and the file is no longer read.
  const isNew = db.get("SELECT 1 FROM server_secrets") === undefined;
  const text = isNew ? textOf(path) : null;
  if (text === null) return;
  const old = parseJson(text);
  if (!isRecord(old)) throw new Error(`${path} can't be read. Remove it to begin with no accounts.`);
  const keep: Keep = (table, values) => {
    const columns = Object.keys(values);
    const places = columns.map((column) => `:${column}`).join(", ");
    // A row that breaks a constraint fails alone: SQLite undoes that statement and the transaction
    // goes on with the others.
    try {
      db.run(`INSERT INTO ${table} (${columns.join(", ")}) VALUES (${places})`, values as SqlValues);
    } catch (error) {
      console.warn(`backend: a row of ${table} was left out:`, errorMessage(error));
    }
  };
  db.transact(() => {
    // Under the names that Accounts looks up, so that tokens already handed out stay valid. If a
    // row is left out, Accounts draws a new secret.
    keep("server_secrets", { name: "access tokens", value: asText(old.secret) });
    keep("server_secrets", { name: "application key", value: asText(old.key) });
    for (const key of listOf(old.inviteKeys)) keep("invite_keys", { key: asText(key) });
    // Accounts come before sign-ins, and sign-ins before their tokens, because each refers to the
    // one before.
    for (const account of recordsOf(old.accounts)) keepAccount(account, keep);
    for (const { id, account, tokens } of recordsOf(old.signIns)) {
      keep("sign_ins", { id: asText(id), account: asText(account) });
      for (const { hash, usedAt } of recordsOf(tokens)) {
        keep("refresh_tokens", { hash: asText(hash), sign_in: asText(id), used_at: usedAt ?? null });
      }
    }
  });
  // Only once the transaction is through: if it throws, the file is still there for the next
  // start.
  rmSync(path);
}

type Keep = (table: string, values: Readonly<Record<string, unknown>>) => void;

function keepAccount(account: JsonRecord, keep: Keep): void {
  const id = asText(account.id);
  keep("accounts", {
    id,
    email: asText(account.email),
    password_salt: asText(account.passwordSalt),
    password_hash: asText(account.passwordHash),
    confirmed: account.isConfirmed === true,
    invite_key: asText(account.inviteKey),
    admin: account.admin === true,
    developer: account.developer === true,
  });
  const profile = recordOf(account.profile);
  keep("profiles", { id, display_name: asText(profile.display_name) ?? "", bio: asText(profile.bio) ?? "" });
  const { methods, emergency } = recordOf(account.contacts);
  // Both are kept as JSON text; a missing emergency becomes the text null, not an SQL NULL.
  const contacts = { methods: JSON.stringify(listOf(methods)), emergency: JSON.stringify(emergency ?? null) };
  keep("account_contacts", { user_id: id, ...contacts });
  for (const name of listOf(account.pushOff)) keep("push_off", { account: id, name: asText(name) });
}

function textOf(path: string): string | null {
  try {
    return readFileSync(path, "utf8");
  } catch (error) {
    // No file is the usual case. Any other failure is thrown, so that accounts which can't be read
    // don't pass for none.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}
