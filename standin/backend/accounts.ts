// Signing up, in and out; refresh tokens; and the mails with links that do the same.
import { randomBytes, randomUUID, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { keepRecent } from "../../src/keepRecent.ts";
import { type Account, AccountFile, newAccount, newInviteKey, type SignIn } from "./accountFile.ts";
import { noValidToken, Refusal } from "./refusal.ts";
import { accessToken, newSecret, readAccessToken, secretHash } from "./tokens.ts";

export interface AccountsOptions {
  /** Where the accounts are kept. */
  readonly folder: string;
  /**
   * Life of an access token in seconds; 3600 when left out.
   */
  readonly tokenLifeS?: number;
  /** A new account waits until the link in its mail was opened. */
  readonly confirmsMail?: boolean;
  /**
   * Wall clock in milliseconds. Token ends, link ends and the counting of tries all go by it.
   */
  readonly now?: () => number;
  /** Is handed what would be mailed. */
  readonly mail?: (mail: Mail) => void;
}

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
  readonly expires_in: number;
  readonly expires_at: number;
  readonly user: object;
}

/** Who sends a request. */
export interface Caller {
  readonly account: Account;
  readonly session: string;
}

/** A client that got no answer sends its refresh token once more. */
const REUSE_MS = 10_000;
/**
 * Refresh tokens kept per sign-in. Beyond this the oldest go first, used or not.
 */
const TOKENS_MAX = 10;
/**
 * Over all accounts together: one more sign-in than this ends the oldest, whoever it belongs to.
 */
const SIGN_INS_MAX = 1000;
const MAIL_LIFE_MS = 3600_000;
const MAILS_MAX = 1000;
const TRIES_MAX = 10;
const TRIES_WITHIN_MS = 300_000;
const TRIED_MAX = 1000;
const PASSWORD_MIN = 8;
const PASSWORD_MAX = 200;
/**
 * Exactly one @ with no white space around or inside; a dot in the domain is not asked for.
 */
const EMAIL = /^[^@\s]{1,64}@[^@\s]{1,190}$/;
/**
 * The type arguments pick the form without options, so Node's default costs apply. Other costs
 * would make the stored hashes stop matching.
 */
const hashed = promisify<string, string, number, Buffer>(scrypt);

/**
 * Keeps accounts and sign-ins in the account file, and mailed links and counted tries in memory
 * only, so a restart voids open links and resets the counts. Methods change the kept record in
 * place and must save afterwards. After an await the record may have changed, so what was checked
 * before it has to be checked again.
 */
export class Accounts {
  private readonly file: AccountFile;
  private readonly options: AccountsOptions;
  private readonly now: () => number;
  /**
   * Keyed by the hash of the link's token, which is what takeMail looks up.
   */
  private readonly mails = new Map<string, { readonly mail: Mail; readonly until: number }>();
  /** Wrong passwords by address. */
  private readonly tries = new Map<string, { count: number; readonly until: number }>();

  constructor(options: AccountsOptions) {
    this.file = new AccountFile(options.folder);
    this.options = options;
    this.now = options.now ?? Date.now;
  }

  /** Names the application; every request carries it. */
  get key(): string {
    return this.file.kept.key;
  }

  /** The one to hand to the next newcomer. */
  get inviteKey(): string {
    return this.file.kept.inviteKeys[0] ?? "";
  }

  /** Something that only this copy of the project knows, the same at every start. */
  ownSecret(purpose: string): string {
    // Depends on the kept secret, so removing the account file changes the result for the same
    // purpose.
    return secretHash(`${this.file.kept.secret} ${purpose}`);
  }

  get all(): readonly Account[] {
    // The live list, not a copy. Signing up and deleting put a new array in its place, so fetch it
    // afresh instead of holding on to it.
    return this.file.kept.accounts;
  }

  /** After a change of an account's record. */
  save(): void {
    this.file.save();
  }

  /** Fails unless the token is one of ours, lives, and its sign-in was not ended. */
  callerOf(token: string): Caller {
    const claims = readAccessToken(token, this.file.kept.secret, this.now());
    // Looking the sign-in up each time is what lets signing out, deleting or a password reset end
    // an access token before its own time is over.
    const signIn = claims && this.file.kept.signIns.find(({ id }) => id === claims.session_id);
    const account = signIn && this.all.find(({ id }) => id === signIn.account);
    if (!claims || !account) throw noValidToken();
    return { account, session: claims.session_id };
  }

  /** Milliseconds until the token ends. */
  lifeOf(token: string): number {
    const now = this.now();
    const claims = readAccessToken(token, this.file.kept.secret, now);
    return claims ? claims.exp * 1000 - now : 0;
  }

  async signUp(email: string, password: string, inviteKey: string, redirectTo: string): Promise<object> {
    const address = addressOf(email);
    // A taken address gets an answer of the usual shape, with a made-up id, no identities and no
    // session. Nothing is stored.
    if (this.find(address)) return { user: { id: randomUUID(), email: address, identities: [] }, session: null };
    checkPassword(password);
    if (!this.isInvited(inviteKey)) throw new Refusal(422, "invite_key", "This invite key is not valid");
    const account = newAccount(address, await passwordRecord(password));
    // Another request may have come first while the password was hashed.
    if (this.find(address) || !this.isInvited(inviteKey)) throw new Refusal(409, "conflict", "Try again");
    const { kept } = this.file;
    // Whoever mistyped the address opens the account again with the same key.
    kept.accounts = kept.accounts.filter((other) => other.inviteKey !== inviteKey);
    // The filter above can only remove accounts still waiting for confirmation, because confirming
    // deletes an account's invite key.
    kept.accounts.push(account);
    account.inviteKey = inviteKey;
    // Confirming spends the key. With mail confirmation on, the key stays valid until a link is
    // opened.
    if (!this.options.confirmsMail) this.confirm(account);
    this.save();
    if (!account.isConfirmed) this.sendMail("confirm", address, redirectTo);
    const session = account.isConfirmed ? this.begin(account) : null;
    return { user: { ...userOf(account), identities: [{ provider: "email" }] }, session };
  }

  /** An account that is there from the start. Its password is set anew. */
  async ensure(email: string, password: string, name: string): Promise<void> {
    // The address is searched and stored exactly as given, while signIn looks for a trimmed,
    // lower-case one, so pass it in that form. The name is used only for a new account.
    const record = await passwordRecord(password);
    let account = this.find(email);
    if (account) Object.assign(account, record);
    else {
      account = newAccount(email, record);
      account.profile.display_name = name;
      this.file.kept.accounts.push(account);
    }
    // Set directly and not through confirm, so no invite key is spent.
    account.isConfirmed = true;
    this.save();
  }

  isInvited(key: string): boolean {
    return this.file.kept.inviteKeys.includes(key);
  }

  async signIn(email: string, password: string): Promise<SessionAnswer> {
    const address = email.trim().toLowerCase();
    // Counted before the slow hashing, so requests running side by side are counted as well. Once
    // the limit is passed, even the right password is refused until the time is up.
    this.countTry(address);
    const account = this.find(address);
    if (!(await isPassword(account, password))) {
      throw new Refusal(400, "invalid_credentials", "Invalid login credentials");
    }
    // Comes after the password check, so only someone with the right password is told that the
    // account waits.
    if (!account?.isConfirmed) throw new Refusal(400, "email_not_confirmed", "Email not confirmed");
    this.tries.delete(address);
    return this.begin(account);
  }

  /**
   * Trades a refresh token for a new pair within the same sign-in. A token used at 0 ms still
   * works at 10 000 ms and is refused at 10 001.
   */
  refresh(refreshToken: string): SessionAnswer {
    const hash = secretHash(refreshToken);
    const now = this.now();
    const signIn = this.file.kept.signIns.find(({ tokens }) => tokens.some((token) => token.hash === hash));
    const token = signIn?.tokens.find((one) => one.hash === hash);
    const account = this.all.find(({ id }) => id === signIn?.account);
    const isSpent = !token || (token.usedAt !== null && now - token.usedAt > REUSE_MS);
    if (!signIn || !account || isSpent) {
      throw new Refusal(400, "refresh_token_not_found", "Invalid Refresh Token: Refresh Token Not Found");
    }
    // Keeps the time of the first use: repeats must not stretch the period of grace. It has to be
    // set before sessionOf, which saves it.
    token.usedAt ??= now;
    return this.sessionOf(account, signIn);
  }

  signOut({ session }: Caller): void {
    const { kept } = this.file;
    kept.signIns = kept.signIns.filter(({ id }) => id !== session);
    this.save();
  }

  /** The account and all that belongs to it. */
  delete({ account }: Caller): void {
    const { kept } = this.file;
    kept.accounts = kept.accounts.filter(({ id }) => id !== account.id);
    kept.signIns = kept.signIns.filter((signIn) => signIn.account !== account.id);
    this.save();
  }

  /** Nobody learns from the answer whether the address has an account. */
  sendMail(kind: MailKind, email: string, redirectTo: string): void {
    const mail = this.writeMail(kind, email, redirectTo);
    if (mail) this.options.mail?.(mail);
  }

  /** Nothing for an address without an account. */
  writeMail(kind: MailKind, email: string, redirectTo: string): Mail | null {
    const account = this.find(email.trim().toLowerCase());
    // An account already confirmed gets no second confirmation mail; the other kinds go to
    // unconfirmed accounts too.
    if (!account || (kind === "confirm" && account.isConfirmed)) return null;
    const mail = { kind, to: account.email, token: newSecret(), redirectTo };
    keepRecent(this.mails, secretHash(mail.token), { mail, until: this.now() + MAIL_LIFE_MS }, MAILS_MAX);
    return mail;
  }

  /** What a link from a mail stands for. Opening it proves the address. */
  takeMail(token: string, kind: MailKind): { readonly account: Account; readonly redirectTo: string } {
    const hash = secretHash(token);
    const sent = this.mails.get(hash);
    const account = sent && this.find(sent.mail.to);
    // A link opened as the wrong kind is refused but not used up. The account is searched again
    // because it may have been deleted since the mail was written.
    if (!account || sent.mail.kind !== kind || sent.until < this.now()) {
      throw new Refusal(400, "otp_expired", "This link is not valid any more");
    }
    this.mails.delete(hash);
    // Holds for reset and sign-in links as well: they confirm a waiting account and spend its
    // invite key.
    this.confirm(account);
    this.save();
    return { account, redirectTo: sent.mail.redirectTo };
  }

  signInWithLink(token: string): SessionAnswer {
    return this.begin(this.takeMail(token, "sign-in").account);
  }

  /** Whoever was signed in with the old password is signed out. */
  async resetPassword(token: string, password: string): Promise<string> {
    // Checking and hashing come before the link is taken, so a password that is refused does not
    // cost the user the link. From taking it to saving, nothing awaits, so no other request gets
    // in between.
    checkPassword(password);
    const record = await passwordRecord(password);
    const { account, redirectTo } = this.takeMail(token, "reset");
    Object.assign(account, record);
    const { kept } = this.file;
    kept.signIns = kept.signIns.filter((signIn) => signIn.account !== account.id);
    this.save();
    return redirectTo;
  }

  private find(email: string): Account | undefined {
    return this.all.find((account) => account.email === email);
  }

  /**
   * Does not save; the caller must. The key is deleted from the account last, as the filter still
   * needs it. For an account without one the filter removes nothing.
   */
  private confirm(account: Account): void {
    account.isConfirmed = true;
    const { kept } = this.file;
    kept.inviteKeys = kept.inviteKeys.filter((key) => key !== account.inviteKey);
    // There is always a key for the next newcomer, so spending the last one makes another.
    if (kept.inviteKeys.length === 0) kept.inviteKeys.push(newInviteKey());
    delete account.inviteKey;
  }

  private begin(account: Account): SessionAnswer {
    // Starts without tokens; sessionOf adds the first one and saves the sign-in with it.
    const signIn: SignIn = { id: randomUUID(), account: account.id, tokens: [] };
    const { kept } = this.file;
    kept.signIns = [...kept.signIns, signIn].slice(-SIGN_INS_MAX);
    return this.sessionOf(account, signIn);
  }

  private sessionOf(account: Account, signIn: SignIn): SessionAnswer {
    const now = this.now();
    const refreshToken = newSecret();
    // Unused tokens stay, and used ones stay through their period of grace. Only hashes are
    // stored, so the plain token exists just in the answer.
    const living = signIn.tokens.filter(({ usedAt }) => usedAt === null || now - usedAt <= REUSE_MS);
    signIn.tokens = [...living, { hash: secretHash(refreshToken), usedAt: null }].slice(-TOKENS_MAX);
    this.save();
    const expires_in = this.options.tokenLifeS ?? 3600;
    const iat = Math.floor(now / 1000);
    // Whole seconds, rounded down: at 1 700 000 000 900 ms iat is 1 700 000 000, and with 3600 s
    // lifeOf gives 3 599 100 ms. The jti keeps two tokens of the same second apart.
    const claims = { sub: account.id, session_id: signIn.id, iat, exp: iat + expires_in, jti: newSecret(9) };
    return {
      access_token: accessToken(claims, this.file.kept.secret),
      refresh_token: refreshToken,
      token_type: "bearer",
      expires_in,
      expires_at: claims.exp,
      user: userOf(account),
    };
  }

  private countTry(address: string): void {
    const now = this.now();
    const before = this.tries.get(address);
    // The period runs from the first try and later tries do not extend it. Ten tries pass within
    // five minutes and the eleventh is refused; after that a new count begins.
    const tries = before && before.until > now ? before : { count: 0, until: now + TRIES_WITHIN_MS };
    tries.count += 1;
    keepRecent(this.tries, address, tries, TRIED_MAX);
    if (tries.count > TRIES_MAX) throw new Refusal(429, "over_request_rate_limit", "Too many tries");
  }
}

const userOf = ({ id, email }: Account): object => ({ id, email });

function addressOf(email: string): string {
  const address = email.trim().toLowerCase();
  if (!EMAIL.test(address)) throw new Refusal(422, "validation_failed", "Unable to validate email address");
  return address;
}

function checkPassword(password: string): void {
  // Length is the only demand, counted in UTF-16 units, both ends included.
  if (password.length >= PASSWORD_MIN && password.length <= PASSWORD_MAX) return;
  throw new Refusal(422, "weak_password", `Password should be ${PASSWORD_MIN} to ${PASSWORD_MAX} characters`);
}

async function passwordRecord(password: string): Promise<Pick<Account, "passwordSalt" | "passwordHash">> {
  // The salt is used as this text, not as the bytes behind it, and isPassword passes the same
  // text.
  const passwordSalt = randomBytes(16).toString("base64url");
  return { passwordSalt, passwordHash: (await hashed(password, passwordSalt, 32)).toString("base64url") };
}

/** Takes its time for an unknown address too. */
async function isPassword(account: Account | undefined, password: string): Promise<boolean> {
  const given = await hashed(password.slice(0, PASSWORD_MAX), account?.passwordSalt ?? "none", 32);
  const right = Buffer.from(account?.passwordHash ?? "", "base64url");
  // timingSafeEqual throws when lengths differ, so the length is compared first. Without an
  // account the right side is empty, 0 bytes against 32, and the answer is false.
  return right.length === given.length && timingSafeEqual(right, given);
}
