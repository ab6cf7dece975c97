// Reads the account's rows: an older read never takes the place of a newer one, and one that met trouble is made again.
import { backoffMs } from "../../../src/backoff.ts";
import { parseContacts } from "../../../src/contacts.ts";
import { isRecord } from "../../../src/json.ts";
import type { BackendAnswer, BackendClient } from "../../backend/backendClient.ts";
import { type AccountRows, parseProfile } from "./accountState.ts";

const RETRY_MS = 5000;
const RETRY_MAX_MS = 300_000;

export interface AccountReader {
  /** Whether this account is still the one that is signed in. */
  isCurrent(userId: string): boolean;
  /** Takes what was read and changed. */
  take(userId: string, rows: Partial<AccountRows>): void;
  /** The flags come from the backend, or it has answered that there are none. */
  flagsKnown(): void;
}

type Mutable<Rows> = { -readonly [Name in keyof Rows]: Rows[Name] };

/** The same may succeed in a while. What is no rows was answered by somebody else. */
const isPassing = ({ data, error, status }: BackendAnswer): boolean =>
  error ? status === 0 || status === 408 || status === 429 || status >= 500 : !Array.isArray(data);

const firstRow = ({ data, error }: BackendAnswer): unknown => (!error && Array.isArray(data) ? data[0] : undefined);

export class AccountRead {
  private readonly client: Pick<BackendClient, "select">;
  private readonly reader: AccountReader;
  private reads = 0;
  /** The number of the read that each field was last taken from. */
  private readonly published = new Map<keyof AccountRows, number>();
  private retry: { readonly userId: string; readonly timer: ReturnType<typeof setTimeout> } | null = null;
  private failures = 0;

  constructor(client: Pick<BackendClient, "select">, reader: AccountReader) {
    this.client = client;
    this.reader = reader;
  }

  async read(userId: string): Promise<void> {
    this.dropRetry();
    // One that was to be made again, for somebody who has left.
    if (!this.reader.isCurrent(userId)) return;
    const read = ++this.reads;
    const own = (column: string) => [[column, "eq", userId]] as const;
    const [account, profile, contacts] = await Promise.all([
      this.client.select("accounts", { columns: ["admin", "developer"], where: own("id"), limit: 1 }),
      this.client.select("profiles", {
        columns: ["username", "display_name", "bio", "contributor_since"],
        where: own("id"),
        limit: 1,
      }),
      this.client.select("account_contacts", { columns: ["methods", "emergency"], where: own("user_id"), limit: 1 }),
    ]);
    if (!this.reader.isCurrent(userId)) return;

    const rows: Partial<Mutable<AccountRows>> = {};
    const isNewest = (field: keyof AccountRows) => {
      if (read <= (this.published.get(field) ?? 0)) return false;
      this.published.set(field, read);
      return true;
    };
    const flags = firstRow(account);
    if (isRecord(flags)) {
      if (typeof flags.admin === "boolean" && isNewest("isAdmin")) rows.isAdmin = flags.admin;
      if (typeof flags.developer === "boolean" && isNewest("developer")) rows.developer = flags.developer;
    }
    const ownProfile = parseProfile(firstRow(profile));
    if (ownProfile && isNewest("profile")) rows.profile = ownProfile;
    if (!contacts.error && !isPassing(contacts) && isNewest("contacts"))
      rows.contacts = parseContacts(firstRow(contacts));
    if (!isPassing(account)) this.reader.flagsKnown();
    this.reader.take(userId, rows);

    if (read !== this.reads) return;
    if ([account, profile, contacts].some(isPassing)) this.planRetry(userId);
    else this.failures = 0;
  }

  /** At once what waits to be read again. */
  retryNow(): void {
    if (this.retry) void this.read(this.retry.userId);
  }

  private planRetry(userId: string): void {
    this.dropRetry();
    this.failures += 1;
    const timer = setTimeout(() => void this.read(userId), backoffMs(this.failures, RETRY_MS, RETRY_MAX_MS));
    this.retry = { userId, timer };
  }

  private dropRetry(): void {
    clearTimeout(this.retry?.timer);
    this.retry = null;
  }
}
