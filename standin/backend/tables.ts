// The tables that the page reads at its start. Those whose subject is not built yet are there and empty.
import { isRecord, type JsonRecord, parseJson } from "../../src/json.ts";
import type { Account } from "./accountFile.ts";
import type { Accounts, Caller } from "./accounts.ts";
import { badRequest, notThere, Refusal } from "./refusal.ts";

/**
 * Without `rows` a table reads as empty, and without `change` an attempt to change it is refused.
 */
interface Table {
  readonly columns: readonly string[];
  /** What this account may see. */
  readonly rows?: (caller: Caller, accounts: Accounts) => readonly JsonRecord[];
  /** Alters the own row. Every column was asked for by name. */
  readonly change?: (caller: Caller, changes: JsonRecord) => void;
}

const SYNCED = ["user_id", "id", "created_at", "updated_at", "deleted", "server_updated_at"];

/**
 * A name that is missing here is refused, while one without rows answers an empty list. Its
 * columns still count: a query that names another is refused even though there is nothing to read.
 */
const TABLES = new Map<string, Table>([
  [
    "accounts",
    {
      columns: ["id", "admin", "developer"],
      rows: ({ account: { id, admin, developer } }) => [{ id, admin, developer }],
    },
  ],
  [
    "profiles",
    {
      columns: ["id", "username", "display_name", "bio", "contributor_since"],
      // Everyone's profile is visible, so seeing a row does not mean owning it; Tables.change
      // checks that separately.
      rows: (_, accounts) => accounts.all.map(({ id, profile }) => ({ id, ...profile })),
      change: changeProfile,
    },
  ],
  [
    "account_contacts",
    {
      columns: ["user_id", "methods", "emergency"],
      rows: ({ account: { id, contacts } }) => [{ user_id: id, ...contacts }],
    },
  ],
  ["friendships", { columns: ["requester_id", "addressee_id", "status"] }],
  ["friend_invites", { columns: ["token", "created_at", "expires_at", "used_at", "revoked_at"] }],
  ["vessels", { columns: [...SYNCED, "archived", "removed"] }],
  ["plans", { columns: [...SYNCED, "name", "points", "vessel_id"] }],
  ["plan_follow", { columns: [...SYNCED, "plan_id", "since"] }],
  [
    "trips",
    {
      columns: [
        ...SYNCED,
        "start_ms",
        "end_ms",
        "device_id",
        "vessel_id",
        "name",
        "gaps",
        "hidden_at",
        "metres",
        "seconds",
        "sketch",
        "derived_digest",
      ],
    },
  ],
]);

/**
 * Lengths count UTF-16 units, so an emoji takes at least two in most cases. Exactly 60 still
 * passes.
 */
const NAME_MAX = 60;
const TEXT_MAX = 2000;
/**
 * "sea.com" matches, "sea.community" does not, as the ending must stop at a word boundary.
 */
const LINK = /https?:|www\.|\.(?:com|net|org)\b/i;
/**
 * A digit, six or more digits or separators, and a digit: "555 1234" with its eight characters
 * matches, "1234567" does not.
 */
const PHONE_NUMBER = /\+?\d[\d\s().-]{6,}\d/;

/**
 * Rows are built from the accounts at each call, then chosen, ordered and cut in memory.
 */
export class Tables {
  private readonly accounts: Accounts;

  constructor(accounts: Accounts) {
    this.accounts = accounts;
  }

  /** `query`: the JSON text that says which rows and columns. */
  read(name: string, query: string | null, caller: Caller): unknown[] {
    const table = tableOf(name);
    const { columns, where, order, limit } = parseQuery(query, table);
    // An empty `where` keeps every row.
    const rows = (table.rows?.(caller, this.accounts) ?? []).filter((row) => where.every((one) => matches(row, one)));
    const sorted = [...rows].sort((a, b) => compareBy(order, a, b));
    // Columns are picked last, so that rows can be chosen and ordered by columns that were not
    // asked for. The cut follows the sort, or the limit would take arbitrary rows.
    return sorted.slice(0, limit).map((row) => Object.fromEntries(columns.map((column) => [column, row[column]])));
  }

  /** Rows that are not the caller's stay as they are, and that is refused. */
  change(name: string, query: string | null, changes: unknown, caller: Caller): void {
    const table = tableOf(name);
    if (!table.change) throw notThere(`Changing table ${name}`);
    if (!isRecord(changes)) throw badRequest("The changes are no record");
    // Only the conditions matter for a change; columns, order and limit are checked but have no
    // effect.
    const { where } = parseQuery(query, table);
    const own = table.rows?.(caller, this.accounts).filter((row) => where.every((one) => matches(row, one))) ?? [];
    // The conditions must meet exactly one row, the caller's own. None, someone else's, or two of
    // which one is the caller's are all refused before anything is altered.
    if (own.length !== 1 || own[0]?.id !== caller.account.id) throw new Refusal(403, "42501", "permission denied");
    // Tells an unknown column from one that exists but may not be changed: "username" passes here
    // and is refused by changeProfile.
    for (const column of Object.keys(changes)) if (!table.columns.includes(column)) throw noColumn(column);
    table.change(caller, changes);
    // Reached only when the change went through, as a refusal is thrown before it.
    this.accounts.save();
  }
}

function tableOf(name: string): Table {
  const table = TABLES.get(name);
  if (!table) throw notThere(`Table ${name}`);
  return table;
}

const noColumn = (name: string): Refusal => badRequest(`column ${name} does not exist`, "42703");

type Condition = readonly [column: string, is: string, value: unknown];

interface Query {
  readonly columns: readonly string[];
  readonly where: readonly Condition[];
  readonly order: readonly Condition[];
  readonly limit: number;
}

const COMPARISONS = new Map<string, (given: unknown, value: unknown) => boolean>([
  ["eq", (given, value) => given === value],
  ["in", (given, value) => Array.isArray(value) && value.includes(given)],
  ["gt", (given, value) => compare(given, value) > 0],
  ["gte", (given, value) => compare(given, value) >= 0],
  ["lt", (given, value) => compare(given, value) < 0],
  ["lte", (given, value) => compare(given, value) <= 0],
]);

function parseQuery(text: string | null, table: Table): Query {
  const query = parseJson(text);
  if (!isRecord(query)) throw badRequest("The query is no JSON record");
  const column = (name: unknown): string => {
    if (typeof name !== "string" || !table.columns.includes(name)) throw noColumn(String(name));
    return name;
  };
  // A list left out counts as empty, but null is refused.
  const listOf = (value: unknown): unknown[] => {
    if (value !== undefined && !Array.isArray(value)) throw badRequest("A list was expected");
    return value ?? [];
  };
  // Serves `where` and `order` alike: the word is an operator in the one and a direction in the
  // other. An order such as ["name", "desc"] leaves the third part undefined.
  const conditions = (value: unknown, isKnown: (word: string) => boolean): Condition[] =>
    listOf(value).map((entry) => {
      const [name, word, wanted] = listOf(entry);
      if (typeof word !== "string" || !isKnown(word)) throw badRequest(`Unknown operator ${String(word)}`);
      return [column(name), word, wanted];
    });
  return {
    columns: listOf(query.columns).map(column),
    where: conditions(query.where, (word) => COMPARISONS.has(word)),
    order: conditions(query.order, (word) => word === "asc" || word === "desc"),
    limit: typeof query.limit === "number" ? query.limit : 1000,
  };
}

const matches = (row: JsonRecord, [column, is, value]: Condition): boolean =>
  COMPARISONS.get(is)?.(row[column], value) ?? false;

/** Nothing compares with null, as in any database. */
function compare(a: unknown, b: unknown): number {
  if (typeof a === "number" && typeof b === "number") return a - b;
  if (typeof a === "string" && typeof b === "string") return a < b ? -1 : Number(a > b);
  // Each comparison with NaN is false, so gt, gte, lt and lte all fail for null or for a text
  // against a number.
  return Number.NaN;
}

function compareBy(order: readonly Condition[], a: JsonRecord, b: JsonRecord): number {
  for (const [column, direction] of order) {
    // What cannot be compared counts as equal, so the next column decides. A NaN would pass the
    // test below and end the loop too early.
    const difference = compare(a[column], b[column]) || 0;
    if (difference !== 0) return direction === "asc" ? difference : -difference;
  }
  // Rows equal in every column keep the order they came in, since the sort is stable.
  return 0;
}

function changeProfile({ account }: Caller, changes: JsonRecord): void {
  // Works on a copy and assigns it at the end, so a refusal halfway leaves the profile as it was.
  const next: Account["profile"] = { ...account.profile };
  for (const [column, value] of Object.entries(changes)) {
    const max = column === "display_name" ? NAME_MAX : TEXT_MAX;
    if ((column !== "display_name" && column !== "bio") || typeof value !== "string" || value.length > max) {
      throw badRequest(`invalid value for ${column}`, "23514");
    }
    next[column] = value;
  }
  // Tests the name as it will stand, even when only the bio was sent.
  if (LINK.test(next.display_name)) throw new Refusal(400, "P0001", "A name holds no link", "name_link");
  if (PHONE_NUMBER.test(next.display_name)) throw new Refusal(400, "P0001", "A name holds no number", "name_phone");
  Object.assign(account.profile, next);
}
