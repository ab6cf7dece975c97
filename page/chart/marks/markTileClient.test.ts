/*
 * Drives the real client with made workers and a fake clock. Each worker that the client starts is
 * put in `workers`, where a test reads what it was told and answers for it by hand. Silence thus
 * stands for a worker that hangs, and the length of the list shows whether it was replaced.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { MarkTileAnswer, MarkTileMessage } from "../../../src/chart/markTiles/markTileMessage.ts";
import { MarkTileClient } from "./markTileClient.ts";

class MadeWorker {
  readonly told: MarkTileMessage[] = [];
  isEnded = false;
  onmessage: Worker["onmessage"] = null;
  onmessageerror: Worker["onmessageerror"] = null;
  onerror: Worker["onerror"] = null;

  postMessage(message: MarkTileMessage): void {
    this.told.push(message);
  }

  terminate(): void {
    this.isEnded = true;
  }

  answer(data: MarkTileAnswer): void {
    // The client reads nothing but `data` from the event, so a bare object will do.
    this.onmessage?.call(this as unknown as Worker, { data } as MessageEvent);
  }
}

let workers: MadeWorker[];
let client: MarkTileClient;
const URL_OF_ONE = "qmtile://features/osm/9/1/2.mvt?e=0";

beforeEach(() => {
  // The clock is faked before the client is made, because its constructor starts the interval for
  // the pings.
  vi.useFakeTimers();
  workers = [];
  client = new MarkTileClient({
    start: () => {
      const worker = new MadeWorker();
      workers.push(worker);
      return worker;
    },
    words: () => ({ type: "i18n", lang: "en", table: null }),
  });
  // Vitest runs a function returned here after each test.
  return () => vi.useRealTimers();
});

test("a tile that is no longer wanted is called off, and one never wanted is not asked for", async () => {
  await expect(client.tile(URL_OF_ONE, AbortSignal.abort())).rejects.toMatchObject({ name: "AbortError" });
  expect(workers).toEqual([]);
  const stop = new AbortController();
  const tile = client.tile(URL_OF_ONE, stop.signal);
  stop.abort();
  await expect(tile).rejects.toMatchObject({ name: "AbortError" });
  expect(workers[0]?.told.map(({ type }) => type)).toEqual(["i18n", "tile", "cancel"]);
});

test("a worker that hangs is replaced: the next one is told the words and signs, and asked for the tiles, once", async () => {
  // No worker runs yet, so the signs are only kept; each worker gets them when it is opened.
  client.makeRoomFor([{ lon: 1, lat: 2, halfPx: 14 }]);
  const tile = client.tile(URL_OF_ONE, new AbortController().signal);
  const image = client.lettering("x", 1);
  await vi.advanceTimersByTimeAsync(30_000);
  // Questions other than tiles are not asked again: they end with null when their worker is given
  // up.
  expect([await image, workers[0]?.isEnded]).toEqual([null, true]);
  expect(workers[1]?.told.slice(0, 3).map(({ type }) => type)).toEqual(["i18n", "signs", "tile"]);
  const asked = workers[1]?.told.find((message) => message.type === "tile");
  const data = new ArrayBuffer(3);
  workers[1]?.answer({ type: "tile", id: asked?.id ?? 0, ok: true, data, url: URL_OF_ONE, incomplete: true });
  expect([(await tile).byteLength, client.takeUnread(), client.takeUnread()]).toEqual([3, true, false]);

  // Two more silent workers are needed: a tile is asked for once more after the first failure and
  // rejected at the second.
  const deadly = client.tile(URL_OF_ONE, new AbortController().signal);
  // Attached before the clock moves, or the rejection would come with nobody handling it.
  const failed = expect(deadly).rejects.toThrow("mark tile worker: it does not answer");
  await vi.advanceTimersByTimeAsync(60_000);
  await failed;
});

test("a worker that is slow but still says something is left at its work", async () => {
  const tile = client.tile(URL_OF_ONE, new AbortController().signal);
  // Ten answers 12 seconds apart make two minutes of slow work. Nobody asked for these ids, yet
  // each answer restarts the watch.
  for (let id = 100; id < 110; id += 1) {
    await vi.advanceTimersByTimeAsync(12_000);
    workers[0]?.answer({ type: "lettering", id, image: null });
  }
  const asked = workers[0]?.told.find((message) => message.type === "tile");
  workers[0]?.answer({ type: "tile", id: asked?.id ?? 0, ok: true, data: new ArrayBuffer(3), url: URL_OF_ONE });
  expect([(await tile).byteLength, workers.length]).toEqual([3, 1]);
});
