// The user's lists of places, with what she changed of them while there was no connection.
import type { OutboxItem } from "../../../src/account/outboxItem.ts";
import { t } from "../../../src/i18n/index.ts";
import { asText, isRecord, isTextList, type JsonRecord, parseJson, recordOf, recordsOf } from "../../../src/json.ts";
import { LatestRead } from "../../../src/latestRead.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { labelledCall } from "../../backend/backendCall.ts";
import { type BackendAnswer, rpc } from "../../backend/backendClient.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";
import type { Outbox } from "../outbox/outbox.ts";

/**
 * The account id is put behind this, so each account has an entry of its own on the device.
 */
const KEY = "quillomarn:place-lists:";
const ROLES = ["owner", "edit", "view"] as const;
export type ListRole = (typeof ROLES)[number];

export interface PlaceList {
  readonly id: string;
  readonly name: string;
  readonly role: ListRole;
  /** Whose it is, when it is not the user's own. */
  readonly owner: string | null;
  /**
   * Place ids. Those that `current` lays over stand in front of the ones the backend told.
   */
  readonly places: readonly string[];
}

export interface ListItem {
  readonly placeId: string;
  readonly name: string;
  readonly kind: string;
  readonly area: string | null;
  readonly lon: number;
  readonly lat: number;
  readonly note: string | null;
}

export interface ListMember {
  readonly userId: string;
  readonly name: string | null;
  readonly role: "edit" | "view";
}

export interface ReadList extends Pick<PlaceList, "id" | "name" | "role" | "owner"> {
  /**
   * Null when the answer holds no array of members, which is not the same as an empty one.
   */
  readonly members: readonly ListMember[] | null;
  readonly items: readonly ListItem[];
}

interface ListsParts {
  readonly rpc: (name: string, args?: object) => Promise<BackendAnswer>;
  readonly texts: DeviceTexts;
  readonly outbox: Pick<Outbox, "items" | "state" | "onChange" | "onDrop" | "add">;
}

/**
 * A role that is not in `ROLES` counts as "view": "admin" or a missing value both give "view".
 */
const roleOf = (value: unknown): ListRole => ROLES.find((role) => role === value) ?? "view";

/**
 * Three layers make up what is shown: the lists as last read, the writes that left the outbox
 * since, and the writes still in it. `current` puts them together anew at each call, so nothing
 * laid over gets into the copy on the device. Hearers are told without a value and read `current`
 * themselves.
 */
export class PlaceLists {
  private readonly parts: ListsParts;
  private readonly listeners = new Listeners<void>();
  private account: string | null = null;
  /** An answer from before a list was made may come last. */
  private readonly read = new LatestRead<readonly PlaceList[]>(() => this.listeners.tell());
  /**
   * The writes as they stood at the last outbox change, to be compared with the next one.
   */
  private waiting: readonly OutboxItem[] = [];
  /** Since the lists were read last: they stand as well where the next read fails. */
  private sent: readonly OutboxItem[] = [];

  constructor(parts: ListsParts) {
    this.parts = parts;
    const { outbox } = parts;
    outbox.onChange(() => {
      // Must be taken before `waiting` is replaced, since the difference between the two shows
      // what left the outbox.
      const before = this.waiting;
      this.waiting = this.writes();
      // State null means that the outbox no longer has the item, so it counts as sent. With a and
      // b waiting and a gone, `sent` gains a and b stays in `waiting`. A refused item still has a
      // state and is not counted.
      const sent = before.filter(({ id }) => outbox.state(id) === null);
      // Without this a new list would vanish between leaving the outbox and the end of the next
      // read.
      this.sent = [...this.sent, ...sent];
      if (sent.length > 0) void this.refresh();
      // `before` counts too, so that hearers also learn when the last waiting write is gone.
      if (this.waiting.length > 0 || before.length > 0) this.listeners.tell();
    });
    outbox.onDrop(async (ids) => {
      // A dropped write must not be laid over the lists any longer, even if it was counted as
      // sent.
      this.sent = this.sent.filter(({ id }) => !ids.includes(id));
      this.listeners.tell();
    });
  }

  /** With the writes laid over that the backend does not have yet, or has not told of. */
  get current(): readonly PlaceList[] {
    let lists = this.read.value ?? [];
    // Sent writes come first, as they are the older ones. The order matters: an add finds its list
    // only if the create was laid over before it. Create x and then add p to x give a list x with
    // the places [p].
    for (const item of [...this.sent, ...this.writes()]) {
      // The list goes by the outbox item's id. Once the backend tells of a list with that id, the
      // write adds no second one.
      if (item.rpc === "list_create" && !lists.some(({ id }) => id === item.id)) {
        const made = { id: item.id, name: item.args.p_name, role: "owner", owner: null, places: [] } as const;
        lists = [made, ...lists];
      }
      if (item.rpc !== "list_item_add") continue;
      const { p_list, p_place } = item.args;
      // New objects are made, so the lists that were read stay untouched. A place that is already
      // in the list is not doubled, and an add to an unknown list changes nothing.
      lists = lists.map((list) =>
        list.id === p_list && !list.places.includes(p_place) ? { ...list, places: [p_place, ...list.places] } : list,
      );
    }
    return lists;
  }

  /** Another account sees its own at once, as the device kept them. */
  setAccount(account: string | null): void {
    // The same account again must not clear `sent` or put the kept lists over newer ones.
    if (account === this.account) return;
    this.account = account;
    // Taken without a comparison, so writes of the account before are not mistaken for sent ones.
    this.waiting = this.writes();
    this.sent = [];
    const kept = account === null ? null : parseJson(this.parts.texts.getItem(KEY + account));
    // Rows that `keptList` refuses are left out, and the others still show.
    this.read.set(recordsOf(kept).flatMap((row) => keptList(row) ?? []));
    // Comes last because `refresh` takes the account from the field that was set above.
    void this.refresh();
  }

  /** Never fails: what was read before stays. */
  async refresh(): Promise<void> {
    // Both are held from before the read. The answer belongs to this account, and it can be relied
    // on only for the writes sent by now.
    const { account, sent } = this;
    if (account === null) return;
    const isRead = await this.read.read(async () => {
      const { data, error } = await this.parts.rpc("my_lists");
      // Thrown so that a bad answer counts as a failed read and not as an empty set of lists.
      if (error || !isRows(data)) throw new Error(error?.message ?? "no lists");
      return data.map(toldList);
    });
    // Without a new value the sent writes stay laid over and the device copy stays as it is.
    if (!isRead) return;
    // A write that was sent during the read may be absent from its answer. If `sent` was [a] at
    // the start and is [a, b] now, b stays until a later read.
    this.sent = this.sent.filter((item) => !sent.includes(item));
    // The lists as read are stored, not `current`: waiting writes are laid over again from the
    // outbox.
    this.parts.texts.setItem(KEY + account, JSON.stringify(this.read.value));
  }

  /** Both fail with the words to show. */
  async addPlace(listId: string, placeId: string): Promise<void> {
    // Goes through the outbox and not straight to the backend, so `current` can show the place
    // while the write still waits.
    await this.parts.outbox.add("list_item_add", { p_list: listId, p_place: placeId });
  }

  async create(name: string): Promise<string> {
    return this.parts.outbox.add("list_create", { p_name: name });
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  forget(account: string): void {
    // Removes just the device copy. The lists in memory stay until `setAccount` is called with
    // another account.
    this.parts.texts.removeItem(KEY + account);
  }

  /** A refused one changes no list. */
  private writes() {
    const { outbox } = this.parts;
    return outbox
      .items()
      .filter(
        ({ id, rpc }) => (rpc === "list_create" || rpc === "list_item_add") && outbox.state(id)?.state !== "failed",
      );
  }
}

/**
 * One row without a text id makes the whole answer invalid. The other columns are not checked
 * here, as `toldList` has a fallback for each.
 */
const isRows = (data: unknown): data is readonly (JsonRecord & { readonly id: string })[] =>
  Array.isArray(data) && data.every((row) => isRecord(row) && typeof row.id === "string");

const toldList = ({ id, name, role, owner_name, places }: JsonRecord & { readonly id: string }): PlaceList => ({
  id,
  name: asText(name) ?? "",
  role: roleOf(role),
  owner: asText(owner_name),
  places: isTextList(places) ? places : [],
});

/**
 * Reads the shape that `refresh` stored, so the owner is under `owner` and not `owner_name`. It is
 * stricter than `toldList`: a row without a name or places is dropped.
 */
function keptList({ id, name, role, owner, places }: Readonly<Record<string, unknown>>): PlaceList | null {
  if (typeof id !== "string" || typeof name !== "string" || !isTextList(places)) return null;
  return { id, name, role: roleOf(role), owner: asText(owner), places };
}

/** Null: it is gone. Fails with the words to show. */
export async function readPlaceList(id: string): Promise<ReadList | null> {
  const { result, problem } = await labelledCall("list_read", (signal) => rpc("list_read", { p_id: id }, signal));
  if (problem) throw new Error(t("places.readListFailed"), { cause: problem });
  // An answer without data becomes null as well, and so reads as a list that is gone.
  const row: unknown = result?.data ?? null;
  if (row === null) return null;
  // Nonsense says nothing of the list.
  if (!isRecord(row) || row.id !== id) throw new Error(t("places.readListFailed"));
  // Built field by field from unchecked data. A member whose role is not "edit" becomes "view",
  // and items that `listItemOf` refuses are left out.
  return {
    id,
    name: asText(row.name) ?? "",
    role: roleOf(row.role),
    owner: asText(recordOf(row.owner).name),
    members: Array.isArray(row.members)
      ? recordsOf(row.members).map(({ user_id, name, role }) => ({
          userId: String(user_id),
          name: asText(name),
          role: role === "edit" ? "edit" : "view",
        }))
      : null,
    items: recordsOf(row.items).flatMap((item) => listItemOf(item) ?? []),
  };
}

function listItemOf({
  place_id,
  name,
  kind,
  area,
  lon,
  lat,
  note,
}: Readonly<Record<string, unknown>>): ListItem | null {
  // An item without a usable position is dropped, while missing texts below do not cost it its
  // place in the list.
  if (!isFiniteNumber(lon) || !isFiniteNumber(lat)) return null;
  const texts = { name: asText(name) ?? "", kind: asText(kind) ?? "", area: asText(area), note: asText(note) };
  return { placeId: String(place_id), ...texts, lon, lat };
}
