// Signing up, in and out; refresh tokens; and the mails with links that do the same.
import { randomBytes, randomUUID, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { keepRecent } from "../../../src/keepRecent.ts";
import { noValidToken, Refusal } from "../refusal.ts";
import type { Database } from "../store/database.ts";
import { accessToken, newSecret, readAccessToken, secretHash } from "./tokens.ts";

export interface AccountsOptions {
  /**
   * Seconds; 3600 when left out.
   */
  readonly tokenLifeS?: number;
  /** A new account waits until the link in its mail was opened. */
  readonly confirmsMail?: boolean;
  /**
   * Milliseconds since 1970, as from Date.now, which is used when it is left out. The expiries in
   * the class are all reckoned with this clock.
   */
  readonly now?: () => number;
  /** Is handed what would be mailed. */
  readonly mail?: (mail: Mail) => void;
}

/**
 * The kind is kept beside the mailed token, and takeMail refuses a link opened as another kind, so
 * a sign-in link cannot set a password.
 */
export type MailKind = "confirm" | "reset" | "sign-in";

export interface Mail {
  readonly kind: MailKind;
  readonly to: string;
  /** Good once, for an hour. */
  readonly token: string;
  readonly redirectTo: string;
}

export interface SessionAnswer {
  readonly access_token: string;
  readonly refresh_token: string;
  readonly token_type: "bearer";
  /**
   * Both count seconds: this one from the issue of the token, expires_at from 1970.
   */
  readonly expires_in: number;
  readonly expires_at: number;
  readonly user: { readonly id: string; readonly email: string };
}

/** Who sends a request: an account's id, and its sign-in. */
export interface Caller {
  readonly account: string;
  readonly session: string;
}

/**
 * The fields bear the names of the columns, because rows of SELECT * are used as they come. An
 * instance is a snapshot: confirm and setPassword change the row, not the object.
 */
export interface Account {
  readonly id: string;
  readonly email: string;
  readonly password_salt: string;
  readonly password_hash: string;
  /** 0 while the account waits for its confirmation. */
  readonly confirmed: number;
  /** What it was opened with: it is spent only with the confirmation. */
  readonly invite_key: string | null;
}

type Password = Pick<Account, "password_salt" | "password_hash">;

/** Every table of a subject that belongs to an account refers to this one, so that it goes with the account. */
export const ACCOUNTS_SCHEMA = [
  `CREATE TABLE accounts (id TEXT PRIMARY KEY, email TEXT NOT NULL UNIQUE, password_salt TEXT NOT NULL,
    password_hash TEXT NOT NULL, confirmed INTEGER NOT NULL DEFAULT FALSE, invite_key TEXT,
    admin INTEGER NOT NULL DEFAULT FALSE, developer INTEGER NOT NULL DEFAULT FALSE) STRICT;
  CREATE TABLE sign_ins (number INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE,
    account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE) STRICT;
  CREATE TABLE refresh_tokens (number INTEGER PRIMARY KEY, hash TEXT NOT NULL UNIQUE,
    sign_in TEXT NOT NULL REFERENCES sign_ins (id) ON DELETE CASCADE, used_at INTEGER) STRICT;
  CREATE TABLE invite_keys (key TEXT PRIMARY KEY) STRICT;
  CREATE TABLE server_secrets (name TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT`,
];

/** A client that got no answer sends its refresh token once more. */
const REUSE_MS = 10_000;
/**
 * For one sign-in, while SIGN_INS_MAX counts over all accounts together.
 */
const TOKENS_MAX = 10;
const SIGN_INS_MAX = 1000;
const MAIL_LIFE_MS = 3600_000;
const MAILS_MAX = 1000;
const TRIES_MAX = 10;
const TRIES_WITHIN_MS = 300_000;
const TRIED_MAX = 1000;
const PASSWORD_MIN = 8;
const PASSWORD_MAX = 200;
/**
 * One @, with no white space, 1 to 64 characters before it and 1 to 190 after it. No dot is asked
 * for, so ann@localhost passes.
 */
const EMAIL = /^[^@\s]{1,64}@[^@\s]{1,190}$/;
/**
 * The type arguments pick the overload without options, so the default cost applies. Stored hashes
 * depend on that cost and on the length of 32 at both calls: with either changed, existing
 * passwords no longer match.
 */
const hashed = promisify<string, string, number, Buffer>(scrypt);

export class Accounts {
  /** Names the application; every request carries it. */
  readonly key: string;
  /** How long new access tokens live. */
  tokenLifeS: number;
  /**
   * Signs the access tokens and feeds ownSecret. With another value, tokens already handed out are
   * refused.
   */
  private readonly secret: string;
  private readonly db: Database;
  private readonly options: AccountsOptions;
  private readonly now: () => number;
  /**
   * Keyed by the hash of the token. It lives in memory only, so a link mailed before a restart is
   * refused after it.
   */
  private readonly mails = new Map<string, { readonly mail: Mail; readonly until: number }>();
  /** Wrong passwords by address. */
  private readonly tries = new Map<string, { count: number; readonly until: number }>();

  constructor(db: Database, options: AccountsOptions) {
    this.db = db;
    this.options = options;
    this.now = options.now ?? Date.now;
    this.tokenLifeS = options.tokenLifeS ?? 3600;
    // Needs db to be set. The names are keys of rows that takeOldAccounts fills as well, so a
    // renamed one would bring a fresh secret.
    this.secret = this.keptSecret("access tokens", 32);
    this.key = this.keptSecret("application key", 24);
    this.addInviteKey();
  }

  /** The one to hand to the next newcomer. */
  get inviteKey(): string {
    return this.db.get<{ key: string }>("SELECT key FROM invite_keys ORDER BY rowid")?.key ?? "";
  }

  /** Something that only this copy of the project knows, the same at every start. */
  ownSecret(purpose: string): string {
    return secretHash(`${this.secret} ${purpose}`);
  }

  get all(): readonly Account[] {
    return this.db.all<Account>("SELECT * FROM accounts ORDER BY rowid");
  }

  find(email: string): Account | undefined {
    return this.db.get<Account>("SELECT * FROM accounts WHERE email = :email", { email });
  }

  /** Fails unless the token is one of ours, lives, and its sign-in was not ended. */
  callerOf(token: string): Caller {
    // A valid signature is not enough: the row of the sign-in must still be there. That is how
    // signOut and resetPassword stop an access token before its exp. The account comes from the
    // row, not from the token.
    const claims = readAccessToken(token, this.secret, this.now());
    const session = claims?.session_id ?? "";
    const signIn = this.db.get<{ account: string }>("SELECT account FROM sign_ins WHERE id = :session", { session });
    if (!signIn) throw noValidToken();
    return { account: signIn.account, session };
  }

  /** Milliseconds until the token ends. */
  lifeOf(token: string): number {
    const now = this.now();
    const claims = readAccessToken(token, this.secret, now);
    // exp is in seconds and the clock in milliseconds: with exp 1000 and now 999_400 this answers
    // 600.
    return claims ? claims.exp * 1000 - now : 0;
  }

  async signUp(email: string, password: string, inviteKey: string, redirectTo: string): Promise<object> {
    const address = addressOf(email);
    // An address that is taken gets a made-up id and no session instead of a refusal.
    if (this.find(address)) return { user: { id: randomUUID(), email: address, identities: [] }, session: null };
    checkPassword(password);
    if (!this.isInvited(inviteKey)) throw new Refusal(422, "invite_key", "This invite key is not valid");
    // Other requests run while this waits, so what was checked above is checked again inside the
    // transaction.
    const record = await passwordRecord(password);
    const { account, session } = this.db.transact(() => {
      // Another request may have come first while the password was hashed.
      if (this.find(address) || !this.isInvited(inviteKey)) throw new Refusal(409, "conflict", "Try again");
      // Whoever mistyped the address opens the account again with the same key.
      this.db.run("DELETE FROM accounts WHERE invite_key = :inviteKey", { inviteKey });
      // The key is only noted in the account here and stays in invite_keys until confirm removes
      // it. The deletion above reaches only waiting accounts, since confirm sets invite_key to
      // NULL.
      const added = this.add(address, record, "", inviteKey);
      if (this.options.confirmsMail) return { account: added, session: null };
      this.confirm(added);
      return { account: added, session: this.begin(added) };
    });
    // No session means that the account waits. The mail is written after the transaction, so that
    // no link goes out for an account that was not stored.
    if (!session) this.sendMail("confirm", address, redirectTo);
    return { user: { ...userOf(account), identities: [{ provider: "email" }] }, session };
  }

  /** An account that is there from the start. Its password is set anew. Answers its id. */
  async ensure(email: string, password: string, name: string): Promise<string> {
    // Hashing is asynchronous, so it is done before the transaction, whose work is synchronous.
    // The email must come trimmed and in lower case, the form that signIn looks up.
    const record = await passwordRecord(password);
    return this.db.transact(() => {
      const account = this.find(email) ?? this.add(email, record, name, null);
      // Matters for an account that was found; one just added already has this record.
      this.setPassword(account, record);
      this.confirm(account);
      return account.id;
    });
  }

  isInvited(key: string): boolean {
    return this.db.get("SELECT 1 FROM invite_keys WHERE key = :key", { key }) !== undefined;
  }

  async signIn(email: string, password: string): Promise<SessionAnswer> {
    const address = email.trim().toLowerCase();
    // Counted before the slow hash, so that many requests at once cannot all slip under the limit.
    this.countTry(address);
    const account = this.find(address);
    if (!(await isPassword(account, password))) {
      throw new Refusal(400, "invalid_credentials", "Invalid login credentials");
    }
    // Comes after the password check, so that only someone who knows the password learns that the
    // account waits.
    if (!account?.confirmed) throw new Refusal(400, "email_not_confirmed", "Email not confirmed");
    this.tries.delete(address);
    return this.begin(account);
  }

  refresh(refreshToken: string): SessionAnswer {
    // One transaction, so that a token is marked as used only if its successor is stored too.
    return this.db.transact(() => {
      const hash = secretHash(refreshToken);
      const now = this.now();
      const token = this.db.get<{ sign_in: string; used_at: number | null }>(
        "SELECT sign_in, used_at FROM refresh_tokens WHERE hash = :hash",
        { hash },
      );
      const signIn = token?.sign_in ?? "";
      const account = this.db.get<Account>(
        "SELECT accounts.* FROM accounts JOIN sign_ins ON account = accounts.id WHERE sign_ins.id = :signIn",
        { signIn },
      );
      // A token stays good for REUSE_MS after its first use: used at 5_000, it still works at
      // 15_000 and is refused at 15_001.
      const isSpent = !token || (token.used_at !== null && now - token.used_at > REUSE_MS);
      if (!account || isSpent) {
        throw new Refusal(400, "refresh_token_not_found", "Invalid Refresh Token: Refresh Token Not Found");
      }
      // coalesce keeps the time of the first use; otherwise each repetition would start the ten
      // seconds anew.
      this.db.run("UPDATE refresh_tokens SET used_at = coalesce(used_at, :now) WHERE hash = :hash", { now, hash });
      return this.sessionOf(account, signIn);
    });
  }

  signOut({ session }: Caller): void {
    // The schema's ON DELETE CASCADE takes the refresh tokens along.
    this.db.run("DELETE FROM sign_ins WHERE id = :session", { session });
  }

  /** Nobody learns from the answer whether the address has an account. */
  sendMail(kind: MailKind, email: string, redirectTo: string): void {
    const mail = this.writeMail(kind, email, redirectTo);
    if (mail) this.options.mail?.(mail);
  }

  /** Nothing for an address without an account. */
  writeMail(kind: MailKind, email: string, redirectTo: string): Mail | null {
    const account = this.find(email.trim().toLowerCase());
    // The other kinds are written for a waiting account as well, since opening such a link
    // confirms it too.
    if (!account || (kind === "confirm" && account.confirmed)) return null;
    const mail = { kind, to: account.email, token: newSecret(), redirectTo };
    keepRecent(this.mails, secretHash(mail.token), { mail, until: this.now() + MAIL_LIFE_MS }, MAILS_MAX);
    return mail;
  }

  /** What a link from a mail stands for. Opening it proves the address. */
  takeMail(token: string, kind: MailKind): { readonly account: Account; readonly redirectTo: string } {
    const hash = secretHash(token);
    const sent = this.mails.get(hash);
    const account = sent && this.find(sent.mail.to);
    // The refusal is the same for every cause. A wrong kind leaves the mail in place, as it is
    // deleted only below. The account is looked up anew, so a link is worth nothing once its
    // account is gone.
    if (!account || sent.mail.kind !== kind || sent.until < this.now()) {
      throw new Refusal(400, "otp_expired", "This link is not valid any more");
    }
    this.mails.delete(hash);
    this.db.transact(() => this.confirm(account));
    return { account, redirectTo: sent.mail.redirectTo };
  }

  signInWithLink(token: string): SessionAnswer {
    return this.begin(this.takeMail(token, "sign-in").account);
  }

  /** Whoever was signed in with the old password is signed out. */
  async resetPassword(token: string, password: string): Promise<string> {
    // Checked and hashed before the link is taken, so that a password that is too short leaves the
    // link good for another try.
    checkPassword(password);
    const record = await passwordRecord(password);
    const { account, redirectTo } = this.takeMail(token, "reset");
    // Both changes are stored together, so that no old sign-in outlasts the new password.
    this.db.transact(() => {
      this.setPassword(account, record);
      this.db.run("DELETE FROM sign_ins WHERE account = :id", { id: account.id });
    });
    return redirectTo;
  }

  private keptSecret(name: string, bytes: number): string {
    // A value is drawn at each call, but INSERT OR IGNORE drops it when the name has a row
    // already. The read below then gives the one that was stored first.
    const values = { name, value: newSecret(bytes) };
    this.db.run("INSERT OR IGNORE INTO server_secrets VALUES (:name, :value)", values);
    return this.db.get<{ value: string }>("SELECT value FROM server_secrets WHERE name = :name", { name })?.value ?? "";
  }

  private add(email: string, password: Password, name: string, invite_key: string | null): Account {
    const account: Account = { id: randomUUID(), email, ...password, confirmed: 0, invite_key };
    this.db.run(
      `INSERT INTO accounts (id, email, password_salt, password_hash, confirmed, invite_key)
      VALUES (:id, :email, :password_salt, :password_hash, :confirmed, :invite_key)`,
      { ...account },
    );
    // Both callers hold a transaction, so an account is not stored without its profile.
    this.db.run("INSERT INTO profiles (id, display_name) VALUES (:id, :name)", { id: account.id, name });
    return account;
  }

  private setPassword({ id }: Account, { password_salt, password_hash }: Password): void {
    this.db.run("UPDATE accounts SET password_salt = :password_salt, password_hash = :password_hash WHERE id = :id", {
      ...{ id, password_salt, password_hash },
    });
  }

  private confirm({ id, invite_key }: Account): void {
    // For a null invite_key the comparison matches no row, so confirming an account again spends
    // no key. A spent key is replaced in the same transaction, since every caller holds one.
    this.db.run("DELETE FROM invite_keys WHERE key = :invite_key", { invite_key });
    this.addInviteKey();
    this.db.run("UPDATE accounts SET confirmed = TRUE, invite_key = NULL WHERE id = :id", { id });
  }

  /** Somebody can always be invited. */
  private addInviteKey(): void {
    this.db.run("INSERT INTO invite_keys SELECT :key WHERE NOT EXISTS (SELECT 1 FROM invite_keys)", {
      key: randomBytes(16).toString("hex"),
    });
  }

  private begin(account: Account): SessionAnswer {
    // signUp calls this inside its own transaction, so transact has to allow nesting.
    return this.db.transact(() => {
      const signIn = randomUUID();
      this.db.run("INSERT INTO sign_ins (id, account) VALUES (:signIn, :account)", { signIn, account: account.id });
      // With 1000 rows there, one more sign-in ends the oldest, whoever it belongs to.
      this.keepLast("sign_ins", "TRUE", SIGN_INS_MAX);
      return this.sessionOf(account, signIn);
    });
  }

  private sessionOf(account: Account, signIn: string): SessionAnswer {
    const now = this.now();
    const refreshToken = newSecret();
    // Clears tokens past their second use. The one that refresh has just marked lies within
    // REUSE_MS, so it survives and can be sent again.
    this.db.run("DELETE FROM refresh_tokens WHERE sign_in = :signIn AND used_at < :spent", {
      signIn,
      spent: now - REUSE_MS,
    });
    this.db.run("INSERT INTO refresh_tokens (hash, sign_in) VALUES (:hash, :signIn)", {
      hash: secretHash(refreshToken),
      signIn,
    });
    this.keepLast("refresh_tokens", "sign_in = :signIn", TOKENS_MAX, { signIn });
    const expires_in = this.tokenLifeS;
    const iat = Math.floor(now / 1000);
    // At 1_700_000_000_500 with a life of 3600, iat is 1_700_000_000 and exp 1_700_003_600.
    // Rounding down ends a token a little early, not late.
    const claims = { sub: account.id, session_id: signIn, iat, exp: iat + expires_in, jti: newSecret(9) };
    return {
      access_token: accessToken(claims, this.secret),
      refresh_token: refreshToken,
      token_type: "bearer",
      expires_in,
      expires_at: claims.exp,
      user: userOf(account),
    };
  }

  private keepLast(table: "sign_ins" | "refresh_tokens", which: string, most: number, values = {}): void {
    // The inner SELECT skips the newest `most` rows and names the rest; SQLite takes OFFSET only
    // after a LIMIT, and -1 means none. The table, `which` and `most` become part of the SQL text,
    // so they must be constants of this class; anything else belongs in `values`.
    this.db.run(
      `DELETE FROM ${table} WHERE number IN (
        SELECT number FROM ${table} WHERE ${which} ORDER BY number DESC LIMIT -1 OFFSET ${most})`,
      values,
    );
  }

  private countTry(address: string): void {
    const now = this.now();
    const before = this.tries.get(address);
    // The end of the window is set by the first try and not moved by later ones. After a first try
    // at 0, one at 299_999 still adds to the count, and one at 300_000 starts again at 1.
    const tries = before && before.until > now ? before : { count: 0, until: now + TRIES_WITHIN_MS };
    tries.count += 1;
    keepRecent(this.tries, address, tries, TRIED_MAX);
    // The eleventh try within the window is refused, even with the right password.
    if (tries.count > TRIES_MAX) throw new Refusal(429, "over_request_rate_limit", "Too many tries");
  }
}

/**
 * Picks two fields, so that the salt and the hash stay out of the answers.
 */
const userOf = ({ id, email }: Account) => ({ id, email });

function addressOf(email: string): string {
  const address = email.trim().toLowerCase();
  if (!EMAIL.test(address)) throw new Refusal(422, "validation_failed", "Unable to validate email address");
  return address;
}

function checkPassword(password: string): void {
  if (password.length >= PASSWORD_MIN && password.length <= PASSWORD_MAX) return;
  throw new Refusal(422, "weak_password", `Password should be ${PASSWORD_MIN} to ${PASSWORD_MAX} characters`);
}

async function passwordRecord(password: string): Promise<Password> {
  // scrypt is given this text itself, not the bytes behind it, and isPassword passes the stored
  // text in the same way.
  const password_salt = randomBytes(16).toString("base64url");
  return { password_salt, password_hash: (await hashed(password, password_salt, 32)).toString("base64url") };
}

/** Takes its time for an unknown address too. */
async function isPassword(account: Account | undefined, password: string): Promise<boolean> {
  const given = await hashed(password.slice(0, PASSWORD_MAX), account?.password_salt ?? "none", 32);
  const right = Buffer.from(account?.password_hash ?? "", "base64url");
  // timingSafeEqual throws when the lengths differ, so they are compared first.
  return right.length === given.length && timingSafeEqual(right, given);
}
