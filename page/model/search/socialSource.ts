// People and boats that the account knows, or that show themselves to all, as rows of the search.
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import type { SearchItem, SearchQuery, SearchSource } from "../../../src/search/searchItem.ts";
import { firstWordOf, searchWords } from "../../../src/search/searchWords.ts";
import type { LiveBoat, PublicBoat } from "../../../src/social/liveBoat.ts";
import type { Flotilla, FlotillaBoat } from "../flotillas/flotilla.ts";

export interface KnownFriend {
  readonly userId: string;
  readonly name: string;
  readonly username: string;
}

/**
 * What the rows are built from, taken anew for each query.
 */
export interface SocialKnown {
  /** The account that is signed in. */
  readonly me: string | null;
  readonly boats: readonly LiveBoat[];
  readonly archived: (boat: string) => boolean;
  readonly friends: readonly KnownFriend[];
  readonly flotillas: readonly Flotilla[];
  readonly publicBoats: readonly PublicBoat[];
  /** The chart shows her anyway. */
  readonly drawn: (boat: string) => boolean;
}

/**
 * A person's boat as far as a person's row needs it; the place is null while the boat has no live
 * position.
 */
interface Aboard {
  readonly id: string;
  readonly name: string;
  readonly at: LatLon | null;
}

const PERSON = "person:";

/**
 * Builds people first and boats after them. The order of the people loops decides which line a
 * person gets, since only the first mention of an account makes a row: friend, then flotilla, then
 * public boat, then crew known by name alone.
 */
export function socialRows(known: SocialKnown, common: ReadonlySet<string>): readonly SearchItem[] {
  const { me, archived, friends, flotillas, publicBoats, drawn } = known;
  const visible = known.boats.filter(({ id }) => !archived(id));
  const byId = new Map(visible.map((boat) => [boat.id, boat]));
  // Taken from all known boats, archived ones too. Built from the visible ones, it would let an
  // archived boat come back as a public or flotilla boat.
  const listed = new Set(known.boats.map(({ id }) => id));
  // A boat in several flotillas is kept once, with the record that comes last.
  const fleet = new Map(flotillas.flatMap(({ boats }) => boats).map((boat) => [boat.vesselId, boat]));
  const strangers = publicBoats.filter(({ id }) => !listed.has(id));
  const rows: SearchItem[] = [];
  const people = new Set<string>();
  const namesAboard = new Set<string>();

  const add = (
    key: string,
    kind: "person" | "boat",
    title: string,
    more: Pick<SearchItem, "line" | "at" | "importance" | "drawn"> & { readonly also?: readonly string[] },
  ) => {
    // The further words help to find the row, but are neither shown in the title nor used for its
    // first word.
    const { also = [], ...rest } = more;
    const words = searchWords(title);
    rows.push({
      ...{ key, kind, source: "social", title, cls: null, ...rest },
      words: [...words, ...also.flatMap(searchWords)],
      firstWord: firstWordOf(words, common),
    });
  };
  // Names go through the search words, so "BEN" and "Ben" aboard one boat give the same key. The
  // space after the boat's id also marks a person without an account.
  const nameKey = (boat: string, name: string) => `${boat} ${searchWords(name).join(" ")}`;
  const addPerson = (
    id: string,
    name: string,
    boat: Aboard | null,
    line: readonly string[],
    also: readonly string[] = [],
  ) => {
    // Noted before the checks below can return. The user herself, or somebody listed already,
    // would otherwise turn up again as a crew member without an account.
    if (boat) namesAboard.add(nameKey(boat.id, name));
    if (id === "" || id === me || people.has(id) || name.trim() === "") return;
    people.add(id);
    const place = { at: boat && placeOf(boat.at), drawn: boat !== null && drawn(boat.id) };
    add(PERSON + id, "person", name.trim(), { line, importance: 0, also, ...place });
  };

  for (const { userId, name, username } of friends) {
    // The boat with the latest fix comes first. Filtering has made a new array, so the sort leaves
    // the known boats in their order.
    const aboard = visible.filter(({ friendIds }) => friendIds.includes(userId)).sort((a, b) => b.fixedAt - a.fixedAt);
    const boat = aboard[0] ?? null;
    const line = [t("searchRows.friend"), ...(boat ? [t("searchRows.aboardAfter", { boat: boat.name })] : [])];
    addPerson(userId, name, boat && { ...boat, at: boat }, line, [username]);
  }
  for (const one of fleet.values()) {
    const live = byId.get(one.vesselId);
    // The live name goes before the flotilla's. An archived boat is not found among the visible
    // ones, so she has no place here.
    const boat = { id: one.vesselId, name: live?.name ?? fleetName(one), at: live ?? null };
    const line = [t("searchRows.flotilla"), t("searchRows.aboardAfter", { boat: boat.name })];
    addPerson(one.captainId, one.captainName, boat, line);
    // A missing name becomes empty, and addPerson makes no row for it.
    for (const { userId, name } of one.crew.accounts) addPerson(userId, name ?? "", boat, line);
  }
  for (const boat of strangers) {
    const line = [t("searchRows.aboard", { boat: boat.name })];
    for (const { id, name } of boat.aboard) addPerson(id, name, { ...boat, at: boat }, line);
  }
  for (const boat of visible) {
    const { id, crew, mine, friendIds, flotillaIds } = boat;
    // The user's own boats add no people, and neither do boats that come through no friend or
    // flotilla.
    if (mine || friendIds.length + flotillaIds.length === 0) continue;
    for (const name of crew) {
      const key = nameKey(id, name);
      if (name.trim() === "" || namesAboard.has(key)) continue;
      // Noted at once, so a name that stands twice in the crew makes one row.
      namesAboard.add(key);
      const line = [t("searchRows.aboard", { boat: boat.name })];
      add(`${PERSON}${key}`, "person", name.trim(), { line, at: placeOf(boat), importance: 1, drawn: drawn(id) });
    }
  }

  for (const boat of visible) {
    const { id, name, crew, mine, friendIds } = boat;
    // The user's own boat comes before a friend's, and a friend's before the flotilla's: a boat
    // with both a friend and a flotilla is worded as the friend's.
    const whose = mine
      ? "searchRows.yourBoat"
      : friendIds.length > 0
        ? "searchRows.friendsBoat"
        : "searchRows.flotilla";
    add(`boat:${id}`, "boat", name, { line: [t(whose), ...crew], at: placeOf(boat), importance: 0, drawn: drawn(id) });
  }
  for (const one of fleet.values()) {
    // Known boats had their row above, or are archived. What remains has no live position, hence
    // the null place.
    if (listed.has(one.vesselId)) continue;
    const names = [one.captainName, ...one.crew.accounts.map(({ name }) => name ?? "")].filter(Boolean);
    // The set drops a name that occurs twice, such as a captain who is also in the crew list.
    const line = [t("searchRows.flotilla"), ...new Set(names)];
    add(`boat:${one.vesselId}`, "boat", fleetName(one), { line, at: null, importance: 1, drawn: false });
  }
  for (const boat of strangers) {
    const { id, name, aboard } = boat;
    const line = [t("searchRows.publicBoat"), ...aboard.flatMap((person) => person.name || [])];
    add(`boat:${id}`, "boat", name, { line, at: placeOf(boat), importance: 2, drawn: drawn(id) });
  }
  return rows;
}

const fleetName = ({ name }: FlotillaBoat): string => name.trim() || t("searchRows.boat");
/**
 * Copies the coordinates alone, so a row does not carry the whole boat along as its place.
 */
const placeOf = (at: LatLon | null): LatLon | null => at && { lat: at.lat, lon: at.lon };

interface SocialSearch {
  readonly known: () => SocialKnown;
  readonly onChange: (hear: () => void) => () => void;
  readonly openPerson: (id: string, name: string) => void;
  readonly openBoat: (id: string, back: () => void) => void;
}

/** A boat's own key, or that of somebody aboard who has no account. */
const boatOf = (key: string): string => key.slice(key.indexOf(":") + 1).split(" ")[0] ?? "";

/** People with an account have a card of their own; whoever else is found is on that of the boat. */
export function socialSources({ known, onChange, openPerson, openBoat }: SocialSearch): readonly SearchSource[] {
  // A person's key with a space was made from a boat and a name, so there is no account to open.
  // This relies on account ids without spaces.
  const hasCard = ({ key }: SearchItem) => key.startsWith(PERSON) && !key.includes(" ");
  let asked: SearchQuery | null = null;
  let found: readonly SearchItem[] = [];
  /** Both are asked the same at every key. */
  const rows = (query: SearchQuery) => {
    // Compared by identity: a run hands one query object to all its sources, so the second source
    // takes the rows of the first. A new run makes a new object, and so the rows are built again.
    if (query !== asked) found = socialRows(known(), query.common);
    asked = query;
    return found;
  };
  return [
    {
      id: "people",
      items: (query) => rows(query).filter(hasCard),
      onChange,
      open: ({ key, title }) => openPerson(key.slice(PERSON.length), title),
    },
    {
      id: "boats",
      // Has no listener of its own, since a change heard through the people source makes the run
      // ask every source again.
      items: (query) => rows(query).filter((row) => !hasCard(row)),
      open: ({ key }, back) => openBoat(boatOf(key), back),
    },
  ];
}
