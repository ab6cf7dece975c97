/*
 * Drives the wrapped loadTile on a bare VectorTileSource whose actor holds back its answers. The
 * addresses change while the first request is open, and the answer comes only after the tile was
 * wanted again, so the second request has to go to the new address.
 */
import { VectorTileSource } from "maplibre-gl";
import { expect, test, vi } from "vitest";
import { reloadOutdatedTiles } from "./outdatedTiles.ts";

test("a tile that loads while its source gets another address is asked for there", async () => {
  expect(reloadOutdatedTiles()).toBe(true);
  const asked: string[] = [];
  const answers: (() => void)[] = [];
  const actor = {
    sendAsync: ({ type, data }: { type: string; data: { request: { url: string } } }) => {
      asked.push(`${type} ${data.request.url}`);
      return new Promise<object>((resolve) => answers.push(() => resolve({})));
    },
  };
  const source = Object.assign(Object.create(VectorTileSource.prototype), {
    ...{ tiles: ["old"], tileSize: 512, maxzoom: 16, dispatcher: { getActor: () => actor } },
    map: {
      ...{ getPixelRatio: () => 1, style: { projection: { subdivisionGranularity: null } } },
      _requestManager: { transformRequest: async (url: string) => ({ url }) },
    },
  }) as VectorTileSource;
  const canonical = { z: 13, url: ([address]: string[]) => address };
  const tile = {
    ...{ state: "loading", tileID: { canonical, overscaledZ: 13, overscaleFactor: () => 1 } },
    // Leaving "loading" matters: when the tile is loaded again afterwards, the wrapper sees it was
    // asked from other addresses and marks it expired.
    loadVectorData: () => Object.assign(tile, { state: "loaded" }),
  } as unknown as Parameters<VectorTileSource["loadTile"]>[0];
  void source.loadTile(tile);
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  source.tiles = ["new"];
  void source.loadTile(tile);
  // Lets the second call's promises settle while the first answer is still held.
  await new Promise((resolve) => setTimeout(resolve, 0));
  answers[0]?.();
  await vi.waitFor(() => expect(asked).toHaveLength(2));
  expect(asked.map((one) => one.split(" ")[1])).toEqual(["old", "new"]);
  // The same kind of message means a full load again, not a new layout of the old data.
  expect(asked[1]?.split(" ")[0]).toBe(asked[0]?.split(" ")[0]);
});
