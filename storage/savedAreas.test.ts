/*
 * Runs SavedAreas with a block client that has joined a host started by SampleWaters, and records
 * each command meant for the watch core. Saving returns at once while planning and download go on
 * behind it, so the tests poll `list` until it shows the awaited state. They follow an area from
 * saving to removal, also as seen by a second tab, and then three ways to fail: too little room, a
 * device that does not store the area, and a service that is down.
 */
import { expect, test, vi } from "vitest";
import { fromB64url, fromUtf8 } from "../src/bytes.ts";
import type { Bbox } from "../src/geo.ts";
import type { BlocksCommand } from "../src/watch/coreBlocks/coreBlocks.ts";
import { SampleWaters } from "../test/made/sampleWaters.ts";
import { CoreBlockAnswers } from "./coreBlockAnswers.ts";
import { SavedAreas } from "./savedAreas.ts";

const BAY: Bbox = [-30.03, 46.81, -29.97, 46.85];
const waters = new SampleWaters();

/**
 * A command of another type, or one whose `bin` is null, comes out as no bytes.
 */
const fileIn = (command: BlocksCommand | undefined) =>
  fromB64url((command?.type === "blocks.give" && command.bin) || "");

async function madeAreas(freeBytes: number) {
  const { startHost, join, meta } = waters.device();
  await startHost();
  const client = join();
  await client.release();
  const commands: BlocksCommand[] = [];
  const command = (one: BlocksCommand) => commands.push(one);
  // The 5 bytes of usage cancel out, so the area finds exactly `freeBytes` free.
  const areas = new SavedAreas({ client, command, estimate: async () => ({ quota: freeBytes + 5, usage: 5 }) });
  waters.open.push(areas);
  return { client, areas, commands, command, join, meta };
}

test("an area is saved for the page and the core, and removed from both", async () => {
  const { client, areas, commands, command, join } = await madeAreas(1e9);
  areas.save("bay", BAY);
  await vi.waitFor(() => expect(areas.list[0]?.progress?.held).toBeGreaterThan(0), 10_000);
  await vi.waitFor(
    () => expect(areas.list[0]?.progress).toMatchObject({ held: areas.list[0]?.progress?.total }),
    10_000,
  );
  // Exactly one command: the change of pins calls tellCore too, but save() has already noted the
  // id in `told`.
  expect(commands).toEqual([{ type: "land.prefetch", id: "bay", bbox: BAY }]);

  // Another tab, whose page asks for its areas a little after it has joined.
  const tab = join();
  await tab.release();
  await vi.waitFor(() => expect(tab.pins).toHaveLength(1));
  await new Promise((resolve) => setTimeout(resolve, 50));
  const there = new SavedAreas({ client: tab, command: () => {} });
  waters.open.push(there);
  // Not awaited: the new list has to take the progress that the tab's client already holds when it
  // is built.
  expect(there.list[0]?.progress).toEqual(areas.list[0]?.progress);

  const answers = new CoreBlockAnswers(command, client);
  waters.open.push(answers);
  const [block = ""] = client.pins[0]?.blocks ?? [];
  const asks = [
    { id: "d-g1.1", block: "manifest" },
    { id: "d-g1.2", block },
    { id: "d-g1.3", block: "0123456789abcdef" },
  ];
  answers.answer(asks);
  // The same asks again in a new array. The four commands awaited next are the prefetch and one
  // answer for each ask, so the repeat has added none.
  answers.answer([...asks]);
  await vi.waitFor(() => expect(commands).toHaveLength(4));
  const [manifest, file, none] = commands.slice(1);
  expect(JSON.parse(fromUtf8(fileIn(manifest))).version).toBe("sample-1");
  expect(fileIn(file)).toEqual(await client.read(block));
  expect(none).toEqual({ type: "blocks.give", ask: "d-g1.3", bin: null });

  areas.remove("bay");
  expect(commands.at(-1)).toEqual({ type: "land.forget", id: "bay" });
  await vi.waitFor(() => expect(areas.list).toEqual([]));
});

test("an area that finds no room is given up, and says how much it lacks", async () => {
  const { areas } = await madeAreas(1000);
  areas.save("bay", BAY);
  // 1000 free bytes are rounded up to 1 MB, and the need, somewhere above 1 MB, to 2 MB.
  const failed = "this area needs about 2 MB and the device has about 1 MB free — free up space or save a smaller area";
  await vi.waitFor(() => expect(areas.list).toMatchObject([{ id: "bay", bbox: BAY, failed }]), 10_000);
});

test("an area that a full device does not remember is given up in words, and saved with the next try", async () => {
  const { areas, commands, meta } = await madeAreas(1e9);
  const full = vi.spyOn(meta, "putAll").mockResolvedValue(false);
  areas.save("bay", BAY);
  const failed =
    "This device would not store the area — nothing was saved. Free up storage on the device and try again.";
  // Compared whole, so leftover progress would fail it: giving up moves the area from the pins to
  // the refused ones, which carry only the words.
  await vi.waitFor(() => expect(areas.list).toEqual([{ id: "bay", bbox: BAY, failed }]), 10_000);
  expect(commands.at(-1)).toEqual({ type: "land.forget", id: "bay" });

  full.mockRestore();
  areas.save("bay", BAY);
  await vi.waitFor(() => expect(areas.list[0]?.progress?.total).toBeGreaterThan(0), 10_000);
  // This time the pin itself was stored, not just shown in the list.
  expect(await meta.get("p:bay")).toMatchObject({ bbox: BAY });
});

test("a download that fails is told in words", async () => {
  const { areas } = await madeAreas(1e9);
  waters.service.fault = "unavailable";
  areas.save("bay", BAY);
  // These words come from the progress that the host reports; the area is not given up as it is
  // for want of room.
  await vi.waitFor(() => expect(areas.list[0]?.failed).toBe("the chart could not be saved (server error)"), 10_000);
});
