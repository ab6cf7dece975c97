import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { PlaceLists } from "./placeLists.ts";
import { PlaceStandings } from "./placeStandings.ts";

test("an answer that is no list takes away neither the user's own places nor her lists", async () => {
  const place = { id: "p", kind: "shop", name: "Ropes", lat: 1, lon: 2, status: "live" };
  let nonsense: unknown = null;
  const rpc = async (name: string, args?: object) => {
    const isOwn = args && "p_kind" in args && args.p_kind === "places";
    const rows = name === "my_lists" ? [{ id: "l", name: "Summer", role: "owner", places: [] }] : isOwn ? [place] : [];
    return { data: nonsense ?? rows, error: null, status: 200 };
  };
  const kept = new Map<string, string>();
  const texts = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
    removeItem: (key: string) => void kept.delete(key),
  };
  const standings = new PlaceStandings({ rpc, texts });
  const outbox = { items: () => [], state: () => null, onChange: () => () => {}, add: async () => "" };
  const lists = new PlaceLists({ rpc, texts, outbox });
  for (const one of [standings, lists]) one.setAccount("ann");
  for (const answer of [null, { ok: "maybe" }]) {
    nonsense = answer;
    expect(await standings.refresh()).toBe(answer === null);
    await lists.refresh();
    expect([standings.current.places, lists.current]).toMatchObject([[{ name: "Ropes" }], [{ name: "Summer" }]]);
  }
  nonsense = [{}];
  await lists.refresh();
  expect(lists.current).toMatchObject([{ name: "Summer" }]);
});
