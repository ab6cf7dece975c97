import type { Map as MapRenderer } from "maplibre-gl";
import { beforeEach, expect, test, vi } from "vitest";
import { LetteringPictures } from "./letteringPictures.ts";

beforeEach(() => {
  vi.stubGlobal("devicePixelRatio", 1);
});

test("figures in sight stay however many come; those of the other theme make room", async () => {
  const images = new Set<string>();
  const hears = new Map<string, (event: { id: string }) => void>();
  const map = {
    on: (name: string, hear: (event: { id: string }) => void) => hears.set(name, hear),
    hasImage: (id: string) => images.has(id),
    addImage: (id: string) => images.add(id),
    removeImage: (id: string) => images.delete(id),
  } as unknown as MapRenderer;
  const image = { width: 1, height: 1, data: new Uint8ClampedArray(4) };
  let theme = "day";
  new LetteringPictures(
    map,
    async () => image,
    () => (name) => name.startsWith(`snd-${theme}-`),
  );
  const show = async (count: number) => {
    for (let i = 0; i < count; i += 1) hears.get("styleimagemissing")?.({ id: `snd-${theme}-${i}` });
    await vi.waitFor(() => expect(images.has(`snd-${theme}-${count - 1}`)).toBe(true));
    await new Promise((resolve) => setTimeout(resolve, 0));
  };
  await show(700);
  expect(images.size).toBe(700);
  theme = "night";
  await show(10);
  expect(images.size).toBe(600);
  expect([...images].filter((id) => id.startsWith("snd-night-"))).toHaveLength(10);
});
