/*
 * Checks how friends, flotillas, live boats and public boats become one list of rows, and which
 * card each row opens. One shared set of data has people and boats overlap on purpose, so the
 * first test can show which mention of them wins. The second test sends the same data through both
 * sources and records what they open.
 */
import { expect, it } from "vitest";
import { searchRows } from "../../../src/i18n/en/searchRows.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import type { LiveBoat, PublicBoat } from "../../../src/social/liveBoat.ts";
import { parseFlotilla } from "../flotillas/flotilla.ts";
import { type SocialKnown, socialRows, socialSources } from "./socialSource.ts";

useEnglish([searchRows]);

const boat = (id: string, more: Partial<LiveBoat>) =>
  ({
    id,
    name: id,
    lat: 1,
    lon: 2,
    fixedAt: 1,
    friendIds: [],
    flotillaIds: [],
    crew: [],
    mine: false,
    ...more,
  }) as LiveBoat;
/**
 * The second boat has a blank name and no live counterpart, so her row gets the general title
 * "Boat" and no place. Her crew is the user, who must not become a row of her own.
 */
const flotilla = parseFlotilla({
  ...{ id: "f", name: "Summer", owner_id: "ben", key: "k" },
  boats: [
    { vessel_id: "Gannet", name: "Gannet", captain_id: "ben", captain_name: "Ben" },
    {
      ...{ vessel_id: "Unseen", name: " ", captain_id: "cem", captain_name: "Cem" },
      crew: { accounts: [{ user_id: "me", name: "Ann" }] },
    },
  ],
});
/**
 * Gannet is also among the public boats, but counts as known and gets one row. "BEN" in her crew
 * is the captain Ben in other letters, so only Dora is added from that crew. "Old" is archived and
 * must not show at all.
 */
const known: SocialKnown = {
  me: "me",
  boats: [
    boat("Mine", { mine: true, crew: ["Ann"] }),
    boat("Gannet", { flotillaIds: ["f"], crew: ["BEN", "Dora"] }),
    boat("Puffin", { friendIds: ["eve"], crew: ["Eve"] }),
    boat("Old", { mine: true }),
  ],
  archived: (id) => id === "Old",
  friends: [{ userId: "eve", name: "Eve", username: "eve_sails" }],
  flotillas: flotilla ? [flotilla] : [],
  publicBoats: [
    {
      id: "Tern",
      name: "Tern",
      lat: 3,
      lon: 4,
      aboard: [
        { id: "ben", name: "Ben" },
        { id: "fay", name: "Fay" },
      ],
    },
    { id: "Gannet", name: "Gannet", lat: 3, lon: 4, aboard: [] },
  ] as unknown as PublicBoat[],
  drawn: (id) => id !== "Tern",
};

it("lists every person once, never the user herself, and every boat with whose she is", () => {
  const rows = socialRows(known, new Set()).map(({ kind, title, line, at }) => [
    kind,
    title,
    line.join(" · "),
    at?.lat,
  ]);
  // Ben is aboard Tern too, but keeps the flotilla line, because flotillas are gone through before
  // public boats.
  expect(rows).toEqual([
    ["person", "Eve", "Friend · aboard Puffin", 1],
    ["person", "Ben", "Flotilla · aboard Gannet", 1],
    ["person", "Cem", "Flotilla · aboard Boat", undefined],
    ["person", "Fay", "Aboard Tern", 3],
    ["person", "Dora", "Aboard Gannet", 1],
    ["boat", "Mine", "Your boat · Ann", 1],
    ["boat", "Gannet", "Flotilla · BEN · Dora", 1],
    ["boat", "Puffin", "Friend’s boat · Eve", 1],
    ["boat", "Boat", "Flotilla · Cem · Ann", undefined],
    ["boat", "Tern", "Public boat · Ben · Fay", 3],
  ]);
});

it("opens the card of who has an account, and that of the boat for the others", async () => {
  const opened: string[] = [];
  const [people, boats] = socialSources({
    known: () => known,
    onChange: () => () => {},
    openPerson: (id) => opened.push(id),
    openBoat: (id) => opened.push(`boat ${id}`),
  });
  const query = { text: "", words: [], common: new Set<string>(), here: { lat: 0, lon: 0, kind: "chart" } } as const;
  const found = (await people?.items(query)) ?? [];
  for (const row of found) people?.open?.(row, () => {});
  // Dora has no account, so she is missing here and is looked for in the other source.
  expect(opened).toEqual(["eve", "ben", "cem", "fay"]);
  const [dora] = ((await boats?.items(query)) ?? []).filter(({ title }) => title === "Dora");
  if (dora) boats?.open?.(dora, () => {});
  // Dora's key holds the boat's id before her name, and that id is what gets opened.
  const gannet = known.boats.find(({ name }) => name === "Gannet")?.id;
  expect(opened.at(-1)).toBe(`boat ${gannet}`);
});
