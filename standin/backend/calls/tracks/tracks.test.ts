/*
 * Runs the track calls end to end against a made backend with two accounts and one visitor without
 * any. Chunks are uploaded first, then a voyage is added over them and a link to it created,
 * viewed, hidden and stopped. The steps share one database and build on each other, so their order
 * matters: later expectations rely on the chunks and the link left by earlier ones.
 */
import { expect, it } from "vitest";
import { writeTrackFixChunk } from "../../../../src/track/trackFixChunk.ts";
import { madeBackend } from "../../../../test/made/madeBackend.ts";

const START = Date.parse("2026-05-01T12:00:00Z");

it("keeps the chunks of each device, and shows a voyage to whoever has its link until that is stopped", async () => {
  const { ann, ben, nobody } = await madeBackend();
  // Minutes 0, 1, 2 and 25. The 23 minutes of silence before the last fix exceed the ten allowed,
  // so it becomes a line of its own.
  const fixes = [0, 60_000, 120_000, 1_500_000].map((ms, i) => ({
    ...{ t: START + ms, lat: 46 + i / 100, lon: -30, accuracy: 5, speed: 1, course: 0 },
  }));
  const bytes = writeTrackFixChunk(START, fixes);
  const row = { s: "own", c: START, h: 77, n: 4, v: [], b: Buffer.from(bytes).toString("base64") };
  const sent = { p_device: "d1", p_rows: [row, { ...row, c: START + 600_000, b: "AAAA" }] };
  // Sending the same rows twice must change nothing: the good chunk replaces itself and the bad
  // one is refused again under its index, 1.
  for (const _ of [1, 2]) {
    expect((await ann.rpc("track_put", sent)).body).toEqual({ refused: [[1, expect.any(String)]] });
  }
  const have = { p_device: "d1", p_from: START, p_to: START + 1 };
  expect([(await ann.rpc("track_have", have)).body, (await ben.rpc("track_have", have)).body]).toEqual([
    [["own", START, 77]],
    [],
  ]);
  const [held] = (await ann.select("track_record", { columns: ["hash", "bytes"], where: [["stream", "eq", "own"]] }))
    .body;
  expect(held).toEqual({ hash: 77, bytes: `\\x${Buffer.from(bytes).toString("hex")}` });

  const p_trip = "t1";
  expect((await ann.rpc("track_link_create", { p_trip })).body.hint).toBe("gone");
  // Starts 30 seconds after the chunk does, so the fix at minute 0 is left out although its chunk
  // is read.
  const trip = { id: p_trip, start_ms: START + 30_000, end_ms: START + 1_600_000, device_id: "d1", name: "To the bay" };
  await ann.insert("trips", { ...trip, updated_at: new Date(START).toISOString() });
  const link = (await ann.rpc("track_link_create", { p_trip })).body;
  expect((await ann.rpc("track_link_create", { p_trip })).body).toEqual(link);
  expect((await ann.rpc("track_links")).body).toEqual([link]);
  const view = async () => (await nobody.rpc("track_view", { p_token: link.token })).body;
  expect(await view()).toEqual({
    state: "ready",
    boat: null,
    name: "To the bay",
    lines: [
      [
        [46.01, -30],
        [46.02, -30],
      ],
      [[46.03, -30]],
    ],
  });
  // Ben's account does not own the link, so his call leaves it working.
  await ben.rpc("track_link_stop", { p_id: link.id });
  expect((await view()).state).toBe("ready");
  // The boat's own receiver was on for a moment only.
  const boats = writeTrackFixChunk(START, [{ ...(fixes[1] as (typeof fixes)[0]), lat: 47 }]);
  await ann.rpc("track_put", {
    p_device: "d1",
    p_rows: [{ ...row, s: "boat", b: Buffer.from(boats).toString("base64") }],
  });
  expect((await view()).lines[0]).toEqual([
    [47, -30],
    [46.02, -30],
  ]);
  // Its owner took it off the list on a device that knew nothing of the link.
  const at = (ms: number) => new Date(START + ms).toISOString();
  await ann.insert("trips", { ...trip, updated_at: at(1), hidden_at: at(1) });
  expect(await view()).toEqual({ state: "gone" });
  // Hiding left the link's row in place, so showing the voyage again revives the same token.
  await ann.insert("trips", { ...trip, updated_at: at(2), hidden_at: null });
  expect((await view()).state).toBe("ready");
  await ann.rpc("track_link_stop", { p_id: link.id });
  expect(await view()).toEqual({ state: "gone" });
});
