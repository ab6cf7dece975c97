// Names are looked for around the boat, also when she is heard only after the typing.
import { expect, test } from "vitest";
import type { LatLon } from "../../../src/geo.ts";
import type { SearchHere } from "../../../src/search/searchItem.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { type ChartName, NamesNear } from "./namesNear.ts";
import { SearchRun } from "./searchRun.ts";

test("a boat that is heard after the words were typed brings the names around her", async () => {
  const island: ChartName = { name: "Skerrow", cls: "island", rank: 2, lat: 46.9, lon: -30 };
  // Answers only within a degree of latitude: nothing at 0, the island at 46.8, which is 0.1 away.
  const read = async ({ lat }: LatLon) => (Math.abs(lat - island.lat) < 1 ? [island] : []);
  let here: SearchHere = { lat: 0, lon: 0, kind: "chart" };
  const moves = new Listeners<void>();
  const place = { now: () => here, onChange: (hear: () => void) => moves.add(hear) };
  const source = new NamesNear(read, place);
  const run = new SearchRun(
    [source],
    () => here,
    () => {},
  );
  run.open();
  // Misspelt with one r, so the row must also come through the forgiving match.
  run.run("skerow");
  await expect.poll(() => run.results.isWaiting).toBe(false);
  expect(run.results.rows).toEqual([]);

  // 46.8 degrees of latitude are about 2,800 nautical miles, far over the 30 after which the
  // source calls for a new search.
  here = { lat: 46.8, lon: -30, kind: "boat" };
  moves.tell();
  // run is not called again: the move alone has to bring the row.
  await expect.poll(() => run.results.rows.map(({ title }) => title)).toEqual(["Skerrow"]);
});

test("a bay and the place there are known as one, though the words that many names have came later", async () => {
  const bay: ChartName = { name: "Bay of Terns", cls: "bay", rank: 3, lat: 0, lon: 0 };
  const here: SearchHere = { lat: 0, lon: 0, kind: "boat" };
  const source = new NamesNear(async () => [bay], { now: () => here, onChange: () => () => {} });
  const firstWords = async (...common: string[]) => {
    // The names are the same array at both calls, and only the number of common words differs,
    // from 0 to 2. That must be enough to make the items anew, or the first word would stay "bay".
    const items = await source.items({ text: "terns", words: ["terns"], common: new Set(common), here });
    return items.map(({ firstWord }) => firstWord);
  };
  expect(await firstWords()).toEqual(["bay"]);
  expect(await firstWords("bay", "of")).toEqual(["terns"]);
});
