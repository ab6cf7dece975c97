// Storms of a view, read from the tiles that the sample weather service gives.
import { expect, test } from "vitest";
import { OBJECTS } from "../../../standin/data/area.ts";
import { MadeSquall } from "../../../standin/data/weather.ts";
import { RadarPicture } from "./radarPicture.ts";

const START = Date.UTC(2026, 5, 1);
const { lat, lon } = OBJECTS.westBay;

function reads(text = (path: string) => new MadeSquall(START).document(path, START)) {
  const asked: string[] = [];
  const picture = new RadarPicture({
    text: async (url, range) => {
      const path = url.replace(/^.*\/weather\/v1\//, "");
      asked.push(path);
      const document = text(path);
      if (document === undefined) throw new Error("404");
      const [, from, to] = /^bytes=(\d+)-(\d+)$/.exec(range ?? "") ?? [];
      return from === undefined ? document : document.slice(Number(from), Number(to) + 1);
    },
  });
  return { asked, picture };
}

test("a squall in two tiles stands once, with its way east and the time at its end", async () => {
  const { asked, picture } = reads();
  const answer = await picture.read([lon - 1, lat - 0.5, lon + 0.5, lat + 0.5]);
  if (answer.kind !== "read") throw new Error(answer.kind);
  const { cores, paths } = answer.picture;
  expect(cores).toHaveLength(3);
  expect(paths).toMatchObject([{ warns: true, atMs: START + 600_000 }]);
  const lons = paths[0]?.points.map((point) => point.lon) ?? [];
  expect(lons).toEqual([...lons].sort((a, b) => a - b));
  const count = asked.length;
  await picture.read([lon - 1, lat - 0.5, lon + 0.5, lat + 0.5]);
  // The tiles that it holds are not read again.
  expect(asked.slice(count)).toEqual(["feed/standin.json"]);
});

test("no feed there, and a service that answers nonsense, are told apart", async () => {
  expect(await reads().picture.read([10, 10, 11, 11])).toEqual({ kind: "none" });
  expect(await reads(() => "[]").picture.read([lon, lat, lon, lat])).toEqual({ kind: "failed" });
});
