import { once } from "node:events";
import { connect } from "node:net";
import { afterEach, describe, expect, it, vi } from "vitest";
import { KEEPALIVE, LIMITS } from "../src/watch/crew/lanRuntime/lanRecord.ts";
import { CrewLan } from "./crewLan.ts";
import { DuplexLineServer } from "./lineServer.ts";

const HERE = "127.0.0.1";

class Device {
  readonly heard: string[] = [];
  peers = 0;
  readonly lan = new CrewLan({
    events: {
      line: (line, from) => {
        this.heard.push(line);
        this.lan.keep(from);
      },
      peers: (count) => {
        this.peers = count;
      },
    },
    interfaces: () => [HERE],
  });
}

const open: { close(): void }[] = [];
afterEach(() => {
  for (const { close } of open.splice(0)) close();
});

function device(): Device {
  const made = new Device();
  open.push({ close: () => made.lan.stop() });
  return made;
}

describe("two devices on one network", () => {
  it("find each other, talk, part and meet again", async () => {
    const [anna, ben] = [device(), device()];
    expect(await Promise.all([anna.lan.start(), ben.lan.start()])).toEqual([undefined, undefined]);
    await vi.waitFor(() => expect([anna.peers, ben.peers]).toEqual([1, 1]), 5000);
    expect(anna.lan.send("not a line")).toBe("Not a LAN message");
    anna.lan.send("abcd");
    await vi.waitFor(() => expect(ben.heard).toEqual(["abcd"]), 5000);
    ben.lan.send("efgh", [HERE]);
    await vi.waitFor(() => expect(anna.heard).toEqual(["efgh"]), 5000);
    ben.lan.stop();
    await vi.waitFor(() => expect(anna.peers).toBe(0), 5000);
    await ben.lan.start();
    await vi.waitFor(() => expect(anna.peers).toBe(1), 5000);
    anna.lan.send("ijkl");
    await vi.waitFor(() => expect(ben.heard).toEqual(["abcd", "ijkl"]), 5000);
  });

  it("share one start, and a stop overtakes it", async () => {
    const { lan } = device();
    const starts = [lan.start(), lan.start()];
    await Promise.all(starts);
    const { port } = lan;
    expect(port).toBeGreaterThan(0);
    await lan.start();
    expect(lan.port).toBe(port);
    lan.stop();
    const overtaken = lan.start();
    lan.stop();
    await overtaken;
    expect(lan.running).toBe(false);
    lan.start();
    lan.stop();
    await lan.start();
    expect(lan.running).toBe(true);
  });
});

it("gives up a device that has gone without a word, though lines are still written to it", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const server = new DuplexLineServer(() => {});
    open.push({ close: () => server.close() });
    const socket = connect(await server.start(), HERE);
    await once(socket, "connect");
    await vi.waitUntil(() => server.sessions.count === 1);
    for (let i = 0; i < 4; i += 1) {
      vi.advanceTimersByTime(LIMITS.readIdleMs / 4 - 200);
      expect(server.sessions.send(HERE, KEEPALIVE)).toBe(true);
    }
    vi.advanceTimersByTime(800);
    expect(server.sessions.count).toBe(0);
    socket.destroy();
  } finally {
    vi.useRealTimers();
  }
});
