// What the backend keeps of its accounts, in one file that only its owner can read.
import { randomBytes, randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type Contacts, NO_CONTACTS } from "../../src/contacts.ts";
import { newSecret } from "./tokens.ts";

export interface Account {
  readonly id: string;
  readonly email: string;
  passwordSalt: string;
  passwordHash: string;
  isConfirmed: boolean;
  /** What an account that waits for its confirmation was opened with: it is spent only then. */
  inviteKey?: string;
  readonly admin: boolean;
  readonly developer: boolean;
  readonly profile: { username: string | null; display_name: string; bio: string; contributor_since: string | null };
  contacts: Contacts;
  /** The switches that are off. */
  readonly pushOff: string[];
  /** By device id. */
  readonly pushDevices: Record<string, PushDevice>;
}

export interface PushDevice {
  readonly platform: string;
  readonly endpoint: string;
  readonly p256dh: string | null;
  readonly auth: string | null;
  readonly words: unknown;
}

export interface SignIn {
  readonly id: string;
  readonly account: string;
  /** Refresh tokens: `usedAt` is when one was first used. */
  tokens: { readonly hash: string; usedAt: number | null }[];
}

export interface KeptAccounts {
  /** Seals the access tokens. */
  readonly secret: string;
  /** Names the application. */
  readonly key: string;
  inviteKeys: string[];
  accounts: Account[];
  signIns: SignIn[];
}

export const newInviteKey = (): string => randomBytes(16).toString("hex");

export function newAccount(email: string, password: Pick<Account, "passwordSalt" | "passwordHash">): Account {
  return {
    id: randomUUID(),
    email,
    ...password,
    isConfirmed: false,
    admin: false,
    developer: false,
    profile: { username: null, display_name: "", bio: "", contributor_since: null },
    contacts: NO_CONTACTS,
    pushOff: [],
    pushDevices: {},
  };
}

export class AccountFile {
  readonly kept: KeptAccounts;
  private readonly path: string;

  constructor(folder: string) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.path = join(folder, "accounts.json");
    this.kept = this.read() ?? {
      secret: newSecret(),
      key: newSecret(24),
      inviteKeys: [newInviteKey()],
      accounts: [],
      signIns: [],
    };
    this.save();
  }

  /** Whole or not at all: a new file takes the old one's place. */
  save(): void {
    const next = `${this.path}.next`;
    writeFileSync(next, JSON.stringify(this.kept), { mode: 0o600 });
    renameSync(next, this.path);
  }

  private read(): KeptAccounts | null {
    try {
      return JSON.parse(readFileSync(this.path, "utf8"));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
      throw new Error(`${this.path} can't be read. Remove it to begin with no accounts.`, { cause: error });
    }
  }
}
