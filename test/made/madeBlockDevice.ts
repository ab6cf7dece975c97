// A device with data blocks: its disk, the one host that fills it, which can be started anew, and readers.

import { BLOCK_CHANNEL, type BlockChannelMessage, blocksName, isOfHost } from "../../src/data/blocks/blockChannel.ts";
import { parseBlockManifest } from "../../src/data/blocks/releaseManifest.ts";
import { BlockClient } from "../../storage/blocks/blockClient.ts";
import { memoryDisk } from "../../storage/blocks/blockDisks.ts";
import type { KvStore } from "../../storage/database.ts";
import { BlockHost } from "../../workers/blockHost/blockHost.ts";
import { openBlockStore } from "../../workers/blockHost/blockStore.ts";

/** Metadata that outlives its host, as the browser's database does. */
function madeMeta(): KvStore {
  const kept = new Map<string, unknown>();
  const putAll: KvStore["putAll"] = async (pairs) => {
    // Cloned as a database would, so that later changes to the caller's object do not reach what
    // is kept, and a value that cannot be cloned fails here too.
    for (const [key, value] of pairs) kept.set(key, structuredClone(value));
    return true;
  };
  return {
    get: async (key) => kept.get(key),
    keys: async () => [...kept.keys()],
    values: async () => [...kept.values()],
    entries: async () => [...kept],
    put: (key, value) => putAll([[key, value]]),
    putAll,
    delete: async (...keys) => {
      for (const key of keys) kept.delete(key);
      return true;
    },
  };
}

let devices = 0;

/** `open` takes what is to be closed after the test. */
export function madeBlockDevice(origin: string, open: { close(): void }[]) {
  devices += 1;
  // Process and count keep the names apart: devices of the same name would share a broadcast
  // channel and hear each other's messages.
  const workerName = `test;blocks=t${process.pid}-${devices}`;
  const disk = memoryDisk(`disk-${workerName}`);
  const meta = madeMeta();
  // Disk and metadata belong to the device, so a host started after another was stopped finds what
  // that one left.
  const startHost = async () => {
    const channel = new BroadcastChannel(blocksName(BLOCK_CHANNEL, workerName));
    const store = await openBlockStore({
      disk,
      meta,
      // `host` is made further down, so the store may call this and `inUse` only after that;
      // earlier, the access would throw.
      changed: (gained, gone) => host.storeChanged(gained, gone),
      inUse: (id) => host.isInUse(id),
    });
    const url = `${origin}/blocks/v1/manifest.json`;
    const host: BlockHost = new BlockHost({
      store,
      fetchManifest: async () => {
        const response = await fetch(url);
        if (!response.ok) throw new Error(`HTTP ${response.status}`);
        return parseBlockManifest(await response.json(), url);
      },
      say: (message, reply) => {
        // A message with a `reply` goes out on a channel of that name, opened for it alone and
        // closed again; the shared channel stays open until `stop`.
        const one = reply === undefined ? channel : new BroadcastChannel(reply);
        one.postMessage(message);
        if (one !== channel) one.close();
      },
    });
    channel.onmessage = (event) => {
      const message = (event as MessageEvent<BlockChannelMessage>).data;
      // Hosts' own messages are passed over, so that a host does not take another's announcement
      // for a request.
      if (!isOfHost(message)) host.hear(message);
    };
    const stop = async () => {
      host.stop();
      channel.close();
      await store.retire();
    };
    // What closes the list does not wait, so the store may still be retiring afterwards; a test
    // that needs it finished awaits `stop` itself.
    open.push({ close: () => void stop() });
    host.hello();
    // Not awaited: `startHost` resolves while the reading may still be going on.
    void host.read();
    return { host, store, stop };
  };
  const join = () => {
    const client = new BlockClient({ workerName, openReader: async () => disk });
    open.push(client);
    return client;
  };
  return { workerName, disk, meta, startHost, join };
}
