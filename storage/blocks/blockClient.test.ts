/*
 * Exercises the block client over real broadcast channels, with the test listening in the host's
 * place and never answering. The cases cover how silence leads to a new greeting and then to
 * failure, which wants are sent and withdrawn, and how a memory disk is read through a separate
 * reader. Clients and channels made by the helper are collected in a shared list and closed after
 * each test.
 */
import { afterEach, expect, test, vi } from "vitest";
import { BLOCK_CHANNEL, type BlockChannelMessage, blocksName } from "../../src/data/blocks/blockChannel.ts";
import { BlockClient } from "./blockClient.ts";
import { memoryDisk, openBlockReader } from "./blockDisks.ts";

const open: { close(): void }[] = [];
afterEach(() => {
  vi.useRealTimers();
  for (const one of open.splice(0)) one.close();
});

let names = 0;
/**
 * Process id and counter give each test a channel name of its own, so no messages cross between
 * tests. The listener is opened before the client, whose constructor already sends the first
 * hello.
 */
function madeChannel() {
  names += 1;
  const workerName = `w;blocks=client${process.pid}-${names}`;
  const heard: BlockChannelMessage[] = [];
  const channel = new BroadcastChannel(blocksName(BLOCK_CHANNEL, workerName));
  channel.onmessage = (event) => heard.push((event as MessageEvent<BlockChannelMessage>).data);
  const client = new BlockClient({ workerName });
  open.push(client, channel);
  return { client, channel, heard };
}

test("a host that says nothing is greeted again, and then counts as gone", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "performance"] });
  const { client, heard } = madeChannel();
  // The expectation is attached before time moves, so the rejection has a handler when it comes.
  const failed = expect(client.want("a", "view")).rejects.toThrow("the device's block reader is not answering");
  await vi.advanceTimersByTimeAsync(20_000);
  await vi.waitFor(() => expect(heard.map(({ t }) => t)).toEqual(["hello", "want"]));
  // Checks run every 5 seconds and need more than 20 of silence: the one at 20 does nothing, the
  // one at 25 greets again, and the one at 45 is past 40 and gives up.
  await vi.advanceTimersByTimeAsync(5000);
  await vi.waitFor(() => expect(heard.at(-1)?.t).toBe("hello"));
  await vi.advanceTimersByTimeAsync(20_000);
  await failed;
});

test("only a more urgent want is told again, and the last to leave withdraws it", async () => {
  const { client, heard } = madeChannel();
  const [first, second] = [new AbortController(), new AbortController()];
  const waits = [
    client.want("a", "view", first.signal),
    client.want("a", "ahead", second.signal),
    client.want("a", "own", second.signal),
  ].map((wait) => wait.catch(() => "left"));
  // This leaves two waiters, so nothing is sent. The second signal ends both, and only the last of
  // them sends the unwant.
  first.abort();
  second.abort();
  expect(await Promise.all(waits)).toEqual(["left", "left", "left"]);
  await vi.waitFor(() => expect(heard.at(-1)).toMatchObject({ t: "unwant", id: "a" }));
  expect(heard.flatMap((message) => (message.t === "want" ? message.cls : []))).toEqual(["view", "own"]);
});

test("blocks in a host's memory are read from elsewhere", async () => {
  const name = `memory-${process.pid}`;
  const disk = memoryDisk(name);
  await disk.write("a", Uint8Array.of(1, 2));
  const reader = await openBlockReader("memory", name);
  // The host's own channel has the same name: who greets it gets no bytes.
  const [greeter, answers] = [new BroadcastChannel(name), new BroadcastChannel(`${name}-greeter`)];
  const heard = vi.fn();
  answers.onmessage = heard;
  greeter.postMessage({ t: "hello", have: [], reply: answers.name });
  expect(await reader.read("a")).toEqual(Uint8Array.of(1, 2));
  expect(await reader.read("b")).toBeUndefined();
  expect(heard).not.toHaveBeenCalled();
  for (const channel of [greeter, answers]) channel.close();
});
