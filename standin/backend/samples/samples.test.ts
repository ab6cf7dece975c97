/*
 * Fills a freshly made backend with the samples and then looks at them as Ann, a signed-in
 * account, through the same calls the page makes. The first test follows the places from their
 * index through signed links to the files of the cells, and reads those with the page's own
 * parsers. The second looks at boats, posts and trips, then brings out a boat for Ann and has a
 * sample boat sent towards it. Each test makes its own backend, so neither depends on the other.
 */
import { expect, it } from "vitest";
import { parsePlacesCellFile, parsePlacesIndex } from "../../../src/places/placesIndex.ts";
import { breaksTextRule } from "../../../src/places/textRule.ts";
import { madeBackend } from "../../../test/made/madeBackend.ts";
import { addSamples } from "./samples.ts";

it("puts places on the chart that the page can read, once", async () => {
  const { backend, ann } = await madeBackend();
  // The second round must add nothing, or the count of places below would be 24 instead of 12.
  for (const _ of [1, 2]) await addSamples(backend);
  const cells = [...parsePlacesIndex((await ann.rpc("places_index")).body).cells];
  const paths = cells.map(([, { file }]) => file);
  const signed = (await ann.send("POST", "storage/v1/sign/places", { paths, seconds: 60 })).body;
  // Links are matched to cells by position, so the signed answers have to come back in the order
  // of the paths that were asked for.
  const read = cells.map(async ([name, cell], i) =>
    parsePlacesCellFile(name, cell, await (await fetch(signed[i].signedUrl)).text()),
  );
  const places = (await Promise.all(read)).flat();
  expect(places).toHaveLength(12);
  expect(places.filter(({ description }) => breaksTextRule(description ?? ""))).toEqual([]);
  const photo = places.flatMap(({ photos }) => photos)[0]?.id;
  // The name before ".jpg" is one of the sizes that the drawn photo comes in, stored under the
  // photo's id.
  const [picture] = (await ann.send("POST", "storage/v1/sign/social", { paths: [`${photo}/t.jpg`], seconds: 60 })).body;
  expect((await fetch(picture.signedUrl)).headers.get("content-type")).toBe("image/jpeg");
});

it("shows other sailors with their boats, and lets one of them pass the own boat", async () => {
  const { backend, ann } = await madeBackend();
  await addSamples(backend);
  const boats = async () =>
    (await ann.rpc("social_sync", { p_device: "", p_chart: [-31, 46, -29, 47], p_near: null })).body.chart;
  // Sorted by name so that the comparison, and seen[1] further down, can count on Quickstep before
  // Solveig.
  const seen = (await boats()).sort((a: { name: string }, b: { name: string }) => a.name.localeCompare(b.name));
  expect(seen).toMatchObject([
    { name: "Quickstep", live: true },
    { name: "Solveig", live: true, speed: 0, aboard: [{ name: "Mara Lind" }] },
  ]);
  expect((await ann.rpc("map_posts", { p_w: -31, p_s: 46, p_e: -29, p_n: 47 })).body).toHaveLength(3);
  expect(
    (await ann.rpc("boat_journey", { p_vessel: "sample-mara", p_after: null })).body.points.length,
  ).toBeGreaterThan(100);
  expect((await ann.rpc("person_trips", { p_user: seen[1].aboard[0].id })).body.trips).toHaveLength(2);
  // Ann has no boat out yet, so the command can only tell what to do first. The same command is
  // given again once her boat has a position.
  expect(backend.command("meet")).toContain("go aboard one");
  const seat = { p_vessel: "v1", p_device: "0a0a0a0a0a0a" };
  await ann.rpc("claim_boat", { ...seat, p_name: "Wild Duck", p_proof: "1".repeat(64), p_captain: true });
  const fix = { tier: 2, lon: -30.2, lat: 46.7, heading: null, speed: 0, fixed_at: new Date().toISOString() };
  await ann.rpc("boat_live_save", { ...seat, p_publish: fix, p_meta: null });
  expect(backend.command("meet")).toContain("towards Wild Duck");
  const met = (await boats()).find(({ name }: { name: string }) => name === "Quickstep");
  // The longitude is west and therefore negative, so adding 30.2 gives the distance from Ann's
  // boat. The tolerances come to roughly 2.3 km east or west and 1.1 km north or south.
  expect([Math.abs(met.lon + 30.2) < 0.03, Math.abs(met.lat - 46.7) < 0.01]).toEqual([true, true]);
});
