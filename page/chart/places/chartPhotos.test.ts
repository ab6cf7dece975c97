/*
 * Checks how many photos are held at once, and which is let go.
 */
import { expect, test } from "vitest";
import { ChartPhotos } from "./chartPhotos.ts";

test("places that are looked at get their photos however many were seen before", () => {
  const [asked, changed]: [string[], string[]] = [[], []];
  const never = new Promise<null>(() => {});
  const photos = new ChartPhotos(
    (id) => {
      asked.push(id);
      return never;
    },
    (id) => changed.push(id),
  );
  const seen = Array.from({ length: 200 }, (_, i) => `seen ${i}`);
  photos.want(seen);
  // All 200 held are wanted, so none makes room.
  photos.want([...seen, "one too many"]);
  expect(asked).toEqual(seen);
  // "seen 0" is older but wanted, so "seen 1" goes.
  photos.want(["seen 0", "new"]);
  expect([asked.at(-1), changed]).toEqual(["new", ["seen 1"]]);
});
