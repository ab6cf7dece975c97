// Storms of a view, read from the tiles that the sample weather service gives.
import { expect, test } from "vitest";
import { OBJECTS } from "../../../standin/data/area.ts";
import { MadeSquall } from "../../../standin/data/weather.ts";
import { RadarPicture } from "./radarPicture.ts";

const START = Date.UTC(2026, 5, 1);
const { lat, lon } = OBJECTS.westBay;

const VIEW = [lon - 1, lat - 0.5, lon + 0.5, lat + 0.5] as const;
/**
 * Both times stay START whatever clock a test gives the picture, so a later `now` only makes the
 * same documents older.
 */
const documentAt = (path: string) => new MadeSquall(START).document(path, START);

function reads(text = documentAt, now = START) {
  const asked: string[] = [];
  const picture = new RadarPicture({
    now: () => now,
    text: async (url, range) => {
      const path = url.replace(/^.*\/weather\/v1\//, "");
      asked.push(path);
      const document = text(path);
      if (document === undefined) throw new Error("404");
      // A byte range includes its last byte while slice leaves its end out, hence the + 1:
      // bytes=0-99 gives 100 characters. Without a range the whole document is returned.
      const [, from, to] = /^bytes=(\d+)-(\d+)$/.exec(range ?? "") ?? [];
      return from === undefined ? document : document.slice(Number(from), Number(to) + 1);
    },
  });
  return { asked, picture };
}

test("a squall in two tiles stands once, with its way east and the time at its end", async () => {
  const { asked, picture } = reads();
  const answer = await picture.read(VIEW);
  if (answer.kind !== "read") throw new Error(answer.kind);
  const { cores, paths } = answer.picture;
  // One edge gives up to three lines, its front and two closed rings; taken once from each tile,
  // they would be six.
  expect(cores).toHaveLength(3);
  expect(paths).toMatchObject([{ warns: true, atMs: START + 600_000 }]);
  const lons = paths[0]?.points.map((point) => point.lon) ?? [];
  // Sorting a copy matters: sort works in place, and the array would otherwise be compared with
  // itself.
  expect(lons).toEqual([...lons].sort((a, b) => a - b));
  const count = asked.length;
  await picture.read(VIEW);
  // The tiles that it holds are not read again.
  expect(asked.slice(count)).toEqual(["feed/standin.json"]);
});

test("no feed there, and a service that answers nonsense, are told apart", async () => {
  expect(await reads().picture.read([10, 10, 11, 11])).toEqual({ kind: "none" });
  // `[]` is valid JSON, so it is a later step that throws, and read() turns that into "failed".
  expect(await reads(() => "[]").picture.read([lon, lat, lon, lat])).toEqual({ kind: "failed" });
});

test("storms of a frame that has stopped an hour ago are not shown as those of now", async () => {
  expect(await reads(documentAt, START + 3_600_000).picture.read(VIEW)).toEqual({ kind: "failed" });
});

test("a view of the whole world reads the tiles there are, however small a service says that they are", async () => {
  // Stepping through 360 degrees by 1e-9 would take 3.6e11 columns. tilesIn goes through the keys
  // of `spans` instead, so the stated size does not set the amount of work.
  const tiny = (path: string) => documentAt(path)?.replace('"tileDeg":2', '"tileDeg":1e-9');
  const world = [-180, -85, 180, 85] as const;
  for (const text of [documentAt, tiny]) {
    const answer = await reads(text).picture.read(world);
    expect(answer.kind === "read" && answer.picture.cores.length).toBe(3);
  }
});
