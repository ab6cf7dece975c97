// How the signed-in account stands to the places: whom it blocked, what it reported, and what it wrote itself.
import { asText, isRecord, isTextList, parseJson, recordOf, recordsOf } from "../../../src/json.ts";
import { parsePlaceRecord } from "../../../src/places/placeRecord.ts";
import {
  NO_STANDING,
  type OwnMark,
  type OwnSuggestion,
  type PlaceStanding,
  type ShownPlace,
} from "../../../src/places/shownPlace.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { BackendAnswer } from "../../backend/backendClient.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";

const KEY = "quillomarn:place-standing:";

interface StandingsParts {
  readonly rpc: (name: string, args?: object) => Promise<BackendAnswer>;
  readonly texts: DeviceTexts;
}

/**
 * The two parts that `readOwn` reads together and `refresh` replaces together.
 */
type Own = Pick<PlaceStanding, "places" | "suggestions">;

/**
 * Holds one standing, replaced as a whole at each change and stored per account. `setAccount`
 * shows the device copy and asks the backend nothing; new data comes with a call to `refresh`.
 */
export class PlaceStandings {
  readonly changed = new Listeners<void>();
  private readonly parts: StandingsParts;
  private account: string | null = null;
  private standing = NO_STANDING;

  constructor(parts: StandingsParts) {
    this.parts = parts;
  }

  get current(): PlaceStanding {
    return this.standing;
  }

  /** Another account sees its own at once, as the device kept it. */
  setAccount(account: string | null): void {
    if (account === this.account) return;
    this.account = account;
    // Set before the hearers are told, since they read it through `current`.
    this.standing = account === null ? NO_STANDING : this.readKept(account);
    this.changed.tell();
  }

  /** Answers whether the backend told all of it; what it did not tell stays as it was. */
  async refresh(): Promise<boolean> {
    // Remembered, because the account may change while the requests run.
    const { account } = this;
    if (account === null) return false;
    const [blocks, own] = await Promise.all([this.parts.rpc("my_blocks"), this.readOwn(account)]);
    // The answers belong to the account that asked, and must not be stored under the one that came
    // after it.
    if (account !== this.account) return false;
    const blocked = recordsOf(blocks.data).flatMap(({ user_id }) => asText(user_id) ?? []);
    // An empty array is a valid answer and clears the blocks; an error or anything but an array
    // leaves them.
    const isRead = !blocks.error && Array.isArray(blocks.data);
    // Spreading false or null adds nothing, so a failed part keeps its old value. If the blocks
    // fail and the rest is read, old blocks stand beside new places and the answer is false.
    // `reported` is not asked for here and carries over.
    this.set({ ...this.standing, ...(isRead && { blocks: blocked }), ...own });
    return isRead && own !== null;
  }

  /** A place that the user reported is not shown to her any more. */
  addReported(placeId: string): void {
    // A second report of the same place neither writes to the device nor tells the hearers.
    if (this.standing.reported.includes(placeId)) return;
    this.set({ ...this.standing, reported: [...this.standing.reported, placeId] });
  }

  /** The account left this device. */
  forget(account: string): void {
    // The standing in memory is left alone; `setAccount` replaces that.
    this.parts.texts.removeItem(KEY + account);
  }

  private set(standing: PlaceStanding): void {
    this.standing = standing;
    // Signed out there is no key to store under, so the change lives in memory only.
    if (this.account !== null) this.parts.texts.setItem(KEY + this.account, JSON.stringify(standing));
    this.changed.tell();
  }

  /** Null when either read failed. */
  private async readOwn(account: string): Promise<Own | null> {
    const ask = (p_kind: string) => this.parts.rpc("my_contributions", { p_kind });
    const [places, suggestions] = await Promise.all([ask("places"), ask("suggestions")]);
    const answers = [places, suggestions];
    // Both or neither: with one kind missing, the old places and suggestions stay together.
    if (answers.some(({ data, error }) => error || !Array.isArray(data))) return null;
    // Rows that do not parse are left out one by one. Of the suggestions only open ones count, and
    // their `id` is that of the place they are about.
    return {
      places: recordsOf(places.data).flatMap((row) => ownPlaceOf(row, account) ?? []),
      suggestions: recordsOf(suggestions.data).flatMap(({ status, place_id, fields }): OwnSuggestion[] =>
        status === "open" && typeof place_id === "string" && isRecord(fields) ? [{ id: place_id, fields }] : [],
      ),
    };
  }

  private readKept(account: string): PlaceStanding {
    // Each part is checked by itself, so a damaged one becomes empty without taking the others
    // with it.
    const { blocks, reported, places, suggestions } = recordOf(parseJson(this.parts.texts.getItem(KEY + account)));
    return {
      blocks: isTextList(blocks) ? blocks : [],
      reported: isTextList(reported) ? reported : [],
      places: recordsOf(places).flatMap((row) => keptPlaceOf(row) ?? []),
      suggestions: recordsOf(suggestions).flatMap(({ id, fields }) =>
        typeof id === "string" && isRecord(fields) ? [{ id, fields }] : [],
      ),
    };
  }
}

/**
 * Turns a parse error into null, so that one bad row costs only itself and not the whole read.
 */
function placeOf(row: object): ShownPlace | null {
  try {
    return parsePlaceRecord(row, "your place");
  } catch {
    return null;
  }
}

/**
 * Used for rows from the backend and from the device, so both give the same mark.
 */
const WAITING_CHECK: OwnMark = { why: "check", added: true };

function ownPlaceOf(row: Readonly<Record<string, unknown>>, account: string): ShownPlace | null {
  if (row.status !== "pending" && row.status !== "live") return null;
  // The last two fields stand behind the spread and so win over what the row says of them.
  const place = placeOf({ ...row, source: "sailor", author_id: account });
  if (!place) return null;
  // Status "pending" marks the whole place as waiting. Status "live" with `pending` true gives a
  // place with a "change" mark, and "live" alone gives one without a mark.
  if (row.status === "pending") return { ...place, pending: true, own: WAITING_CHECK };
  return row.pending === true ? { ...place, own: { why: "change" } } : place;
}

function keptPlaceOf(row: Readonly<Record<string, unknown>>): ShownPlace | null {
  const place = placeOf(row);
  if (!place) return null;
  // The mark is taken from the stored row and put on again, as `placeOf` is given the row just to
  // read the place.
  const { why } = recordOf(row.own);
  if (why === "check") return { ...place, pending: true, own: WAITING_CHECK };
  return why === "change" ? { ...place, own: { why } } : place;
}
