/*
 * Starts the data server once and puts real requests to it, as a page of another origin would. The
 * tests share that server and steer it through `service`, which decides the release and the kind
 * and place of a fault while it runs. A hook puts those three back before each test, so a fault
 * set in one does not reach the next. The path of one block is looked up in the manifest at the
 * start and serves as the plain file for ranges and faults.
 */
import { inflateSync } from "node:zlib";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { haversine } from "../../src/geo.ts";
import { OBJECTS } from "./area.ts";
import { type DataServer, serveData } from "./server.ts";

const PAGE = { origin: "https://localhost" };
const MANIFEST = "blocks/v1/manifest.json";
/**
 * Never emptied between tests, so a test can ask whether a path is in it but not how many there
 * are.
 */
const heard: string[] = [];
let server: DataServer;
let block: string;

/**
 * A test's own headers come last and win over those of the page.
 */
const get = (path: string, headers = {}) => fetch(`${server.origin}/${path}`, { headers: { ...PAGE, ...headers } });

beforeAll(async () => {
  server = await serveData({ heard: (path) => heard.push(path) });
  const manifest: { docRefs: Record<string, { url: string }> } = await (await get(MANIFEST)).json();
  block = `blocks/v1/${manifest.docRefs["bathymetry/v1/tiles.json"]?.url}`;
}, 120_000);
afterAll(() => server.close());
beforeEach(() => {
  server.service.fault = undefined;
  // Matches any path, so a fault applies everywhere until a test narrows it.
  server.service.faulty = /^/;
  server.service.release = "first";
});

it("answers pages of any origin, with parts of files too", async () => {
  const whole = new Uint8Array(await (await get(block)).arrayBuffer());
  // Both ends of a range count: 10-19 is ten bytes, the same as `slice(10, 20)`.
  const part = await get(block, { range: "bytes=10-19" });
  expect([part.status, part.headers.get("content-range")]).toEqual([206, `bytes 10-19/${whole.length}`]);
  expect(part.headers.get("access-control-allow-origin")).toBe("*");
  expect(new Uint8Array(await part.arrayBuffer())).toEqual(whole.slice(10, 20));
  expect((await (await get(block, { range: "bytes=-5" })).text()).length).toBe(5);
  // The last byte is at length - 1, so this range begins just behind the end and cannot be met.
  expect((await get(block, { range: `bytes=${whole.length}-` })).status).toBe(416);
  const asked = await fetch(`${server.origin}/${block}`, { method: "OPTIONS", headers: PAGE });
  expect([asked.status, asked.headers.get("access-control-allow-headers")]).toEqual([204, "*, range"]);
  expect((await get("../package.json")).status).toBe(404);
  // Not a valid escape, and it has to end as a file not found, not as an error of the server.
  expect((await get("%zz")).status).toBe(404);
  expect(heard).toContain(block);
});

it("publishes the next release under the same manifest, which nobody may keep", async () => {
  const version = async () => {
    // The header is checked on each call, so it holds for both releases.
    const answer = await get(MANIFEST);
    expect(answer.headers.get("cache-control")).toBe("no-store");
    return ((await answer.json()) as { version: string }).version;
  };
  const before = await version();
  server.service.release = "resurveyed";
  expect([before, await version()]).toEqual(["sample-1", "sample-2"]);
});

it("goes wrong as it is told, and only where it is told", async () => {
  const { service } = server;
  const whole = new Uint8Array(await (await get(block)).arrayBuffer());
  service.faulty = /blocks/;
  const statuses: number[] = [];
  for (const fault of ["missing", "unavailable"] as const) {
    service.fault = fault;
    // Each fault adds two answers, the block's first. The weather lies outside the pattern and
    // must stay at 200.
    statuses.push((await get(block)).status, (await get("weather/v1/feeds.json")).status);
  }
  expect(statuses).toEqual([404, 200, 503, 200]);
  service.fault = "damaged";
  const damaged = new Uint8Array(await (await get(block)).arrayBuffer());
  expect(damaged.filter((byte, i) => byte !== whole[i])).toHaveLength(1);
  service.fault = "short";
  expect((await (await get(block)).arrayBuffer()).byteLength).toBe(whole.length - 1);
  // Here no answer comes at all, so the request itself fails and there is no status to look at.
  service.fault = "off";
  await expect(get(block)).rejects.toThrow();
  service.fault = "slow";
  // Far longer than the 100 ms the request waits, so only its own time limit can end it.
  service.slowMs = 60_000;
  await expect(fetch(`${server.origin}/${block}`, { signal: AbortSignal.timeout(100) })).rejects.toThrow("timeout");
  service.fault = "endless";
  const reader = (await get(block)).body?.getReader();
  let length = 0;
  // If the body ended, the missing length would count as infinite: the loop stops and the check
  // below fails.
  while (length < 3e6) length += (await reader?.read())?.value?.length ?? Number.POSITIVE_INFINITY;
  expect(length).toBeLessThan(4e6);
  // A body without an end has to be given up by the reader, or its connection would stay open.
  await reader?.cancel();
});

it("tells of a squall line that closes on the boat, in tiles cut out of one file", async () => {
  type Tile = { t: number; tile: string; edges: { edge: [number, number][]; edge10: [number, number][] }[] };
  type Pointer = { now: number; cells: string; spans: Record<string, [number, number]> };
  const pointer = (await (await get("weather/v1/feed/standin.json")).json()) as Pointer;
  expect(Date.now() / 1000 - pointer.now).toBeLessThan(150);
  expect(Object.keys(pointer.spans)).toEqual(["-16_23", "-15_23"]);
  for (const [key, [offset, length]] of Object.entries(pointer.spans)) {
    // The last byte is included, hence the - 1: offset 100 and length 50 ask for 100-149.
    const range = { range: `bytes=${offset}-${offset + length - 1}` };
    const tile = (await (await get(`weather/v1/cells/standin/${pointer.cells}.bin`, range)).json()) as Tile;
    expect([tile.tile, tile.t]).toEqual([key, pointer.now]);
    const { lon, lat } = OBJECTS.westBay;
    // Points are written latitude first. The distance is to the nearest point of the line, and an
    // empty line is infinitely far.
    const kmTo = (line: [number, number][] = []) => Math.min(...line.map(([y, x]) => haversine(lat, lon, y, x) / 1000));
    const [edge] = tile.edges;
    // Zero digits allow half a kilometre either way.
    expect(kmTo(edge?.edge10) - kmTo(edge?.edge)).toBeCloseTo(12, 0);
  }
});

it("draws relief where there is land", async () => {
  const png = Buffer.from(await (await get("relief/terrarium/9/213/180.png")).arrayBuffer());
  expect(png.subarray(1, 4).toString()).toBe("PNG");
  // The four bytes before the name give the length of the data, and the data begins four bytes
  // after the name's start.
  const data = png.indexOf("IDAT");
  const rows = inflateSync(png.subarray(data + 4, data + 4 + png.readUInt32BE(data - 4)));
  let highest = 0;
  for (let i = 0; i < 256 * 256; i += 1) {
    // A row is one filter byte and 256 times three colours, 769 bytes in all. Pixel 257 is the
    // second of the second row, at byte 773.
    const at = Math.floor(i / 256) * 769 + 1 + 3 * (i % 256);
    // Red 129 and green 144 make 33168, which is 400 m. Blue holds only fractions of a metre and
    // is left out.
    highest = Math.max(highest, (rows[at] ?? 0) * 256 + (rows[at + 1] ?? 0) - 32768);
  }
  expect(highest).toBeGreaterThan(400);
  expect((await get("relief/terrarium/9/10/10.png")).status).toBe(404);
});
