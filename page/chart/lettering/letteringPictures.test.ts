/*
 * The tests drive LetteringPictures with a map that only remembers its images and listeners, and
 * with draw functions that answer, fail or hang. Pictures are asked for in two ways: by the event
 * for a missing image, and by the image manager's getImages, which a tile waits for. Checked are
 * the second try after a failure, the waiting of a tile, the trimming by theme and the pixel
 * ratio.
 */
import type { Map as MapRenderer } from "maplibre-gl";
import { beforeEach, expect, test, vi } from "vitest";
import { LetteringPictures } from "./letteringPictures.ts";

// With a plain screen of 1 the pictures are drawn at 2, the lower bound of the clamp, hence the 2s
// expected below.
beforeEach(() => {
  vi.stubGlobal("devicePixelRatio", 1);
});

function madeMap() {
  const images = new Map<string, number | undefined>();
  const hears = new Map<string, (event: { id: string }) => void>();
  const map = {
    on: (name: string, hear: (event: { id: string }) => void) => hears.set(name, hear),
    hasImage: (id: string) => images.has(id),
    addImage: (id: string, _: unknown, options?: { pixelRatio: number }) => images.set(id, options?.pixelRatio),
    removeImage: (id: string) => images.delete(id),
  } as unknown as MapRenderer;
  return { map, images, miss: (id: string) => hears.get("styleimagemissing")?.({ id }) };
}
const IMAGE = { width: 1, height: 1, data: new Uint8ClampedArray(4) };

test("a figure that could not be drawn comes by itself, also on a chart that lies still", async () => {
  vi.useFakeTimers();
  const { map, miss } = madeMap();
  // Null is a failure that sets the timer for another try; after the picture has come, a further
  // minute must bring no third call.
  const draw = vi.fn().mockResolvedValueOnce(null).mockResolvedValue(IMAGE);
  new LetteringPictures(map, draw, () => () => true);
  miss("snd-day-3");
  await vi.advanceTimersByTimeAsync(5000);
  expect(draw).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(draw).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});

test("a tile is laid out once, with all of its pictures; one that nobody draws does not hold it up for long", async () => {
  vi.useFakeTimers();
  const { map, images } = madeMap();
  const imageManager = { getImages: async (names: readonly string[]) => names.map((name) => images.get(name)) };
  // The image manager must be in place before LetteringPictures is made, as its constructor calls
  // awaitImages.
  Object.assign(map, { style: { imageManager } });
  const answers: (() => void)[] = [];
  const draw = (name: string) =>
    new Promise<typeof IMAGE>((resolve) => {
      // This one never resolves, like a worker that hangs.
      if (name !== "snd-day-9") answers.push(() => resolve(IMAGE));
    });
  new LetteringPictures(map, draw, () => () => true);
  const laidOut = vi.fn();
  void imageManager.getImages(["snd-day-3", "lettering-day~bay"]).then(laidOut);
  answers[0]?.();
  // Longer than the 120 ms of gathering, so the first picture is on the map already, yet the tile
  // still waits for its second.
  await vi.advanceTimersByTimeAsync(1000);
  expect(laidOut).not.toHaveBeenCalled();
  answers[1]?.();
  await vi.advanceTimersByTimeAsync(0);
  expect(laidOut).toHaveBeenCalledWith([2, 2]);
  void imageManager.getImages(["snd-day-3", "snd-day-9"]).then(laidOut);
  // Past the 5000 ms that a tile waits at most: it is laid out with what is there.
  await vi.advanceTimersByTimeAsync(6000);
  expect(laidOut).toHaveBeenLastCalledWith([2, undefined]);
  vi.useRealTimers();
});

test("figures in sight stay however many come; those of the other theme make room", async () => {
  const { map, images, miss } = madeMap();
  let theme = "day";
  // The test for what is in sight reads the theme anew at each trim.
  new LetteringPictures(
    map,
    async () => IMAGE,
    () => (name) => name.startsWith(`snd-${theme}-`),
  );
  const show = async (count: number) => {
    for (let i = 0; i < count; i += 1) miss(`snd-${theme}-${i}`);
    await vi.waitFor(() => expect(images.has(`snd-${theme}-${count - 1}`)).toBe(true));
    await new Promise((resolve) => setTimeout(resolve, 0));
  };
  await show(700);
  expect(images.size).toBe(700);
  theme = "night";
  await show(10);
  // 700 by day and 10 by night are 110 over the limit of 600; the oldest 110 of the day go.
  expect(images.size).toBe(600);
  expect([...images.keys()].filter((id) => id.startsWith("snd-night-"))).toHaveLength(10);
});

test("a figure keeps its size where the window comes to another screen while it is drawn", async () => {
  const { map, images, miss } = madeMap();
  const draw = vi.fn(async () => IMAGE);
  new LetteringPictures(map, draw, () => () => true);
  miss("snd-day-3");
  // The ratio was read when the picture was asked for; the map must be told that one, or the
  // figure would come out at the wrong size.
  vi.stubGlobal("devicePixelRatio", 3);
  await vi.waitFor(() => expect(images.get("snd-day-3")).toBe(2));
  expect(draw).toHaveBeenCalledWith("snd-day-3", 2);
});
