import { expect, it } from "vitest";
import { parsePlacesCellFile, parsePlacesIndex } from "../../../src/places/placesIndex.ts";
import { breaksTextRule } from "../../../src/places/textRule.ts";
import { madeBackend } from "../../../test/made/madeBackend.ts";
import { addSamples } from "./samples.ts";

it("puts places on the chart that the page can read, once", async () => {
  const { backend, ann } = await madeBackend();
  for (const _ of [1, 2]) await addSamples(backend);
  const cells = [...parsePlacesIndex((await ann.rpc("places_index")).body).cells];
  const paths = cells.map(([, { file }]) => file);
  const signed = (await ann.send("POST", "storage/v1/sign/places", { paths, seconds: 60 })).body;
  const read = cells.map(async ([name, cell], i) =>
    parsePlacesCellFile(name, cell, await (await fetch(signed[i].signedUrl)).text()),
  );
  const places = (await Promise.all(read)).flat();
  expect(places).toHaveLength(12);
  expect(places.filter(({ description }) => breaksTextRule(description ?? ""))).toEqual([]);
  const photo = places.flatMap(({ photos }) => photos)[0]?.id;
  const [picture] = (await ann.send("POST", "storage/v1/sign/social", { paths: [`${photo}/t.jpg`], seconds: 60 })).body;
  expect((await fetch(picture.signedUrl)).headers.get("content-type")).toBe("image/jpeg");
});
