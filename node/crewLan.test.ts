/*
 * Lets two CrewLan devices find each other and talk over real sockets and multicast DNS on the
 * loopback address. Arrival takes time, so what one device does is awaited on the other by
 * polling. Whatever is opened goes into `open` and is closed after each test. The last test uses
 * the line server alone, with timeouts that it moves by hand.
 */
import { once } from "node:events";
import { connect } from "node:net";
import { afterEach, describe, expect, it, vi } from "vitest";
import { KEEPALIVE, LIMITS } from "../src/watch/crew/lanRuntime/lanRecord.ts";
import { CrewLan } from "./crewLan.ts";
import { DuplexLineServer } from "./lineServer.ts";
import { Mdns } from "./multicastDns/multicastDns.ts";

const HERE = "127.0.0.1";
/** Whatever else speaks on the crew's line on this computer is found too: these devices look for each other alone. */
const mark = Math.random().toString(36).slice(2, 6);
const own = (type: string) => `${type}-${mark}`;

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
    // Browsed and published types get the same mark. With only one of them changed, the devices
    // would not find each other.
    makeMdns: ({ publish, ...options }) =>
      new Mdns({
        ...options,
        browse: options.browse.map(own),
        ...(publish && { publish: { ...publish, type: own(publish.type) } }),
      }),
  });
}

const open: { close(): void }[] = [];
afterEach(() => {
  // `splice(0)` empties the list as it hands it over, so nothing is closed again after the next
  // test. `close` is called without its object, hence the arrow functions that are pushed.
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
    await expect.poll(() => [anna.peers, ben.peers]).toEqual([1, 1]);
    expect(anna.lan.send("not a line")).toBe("Not a LAN message");
    anna.lan.send("abcd");
    await expect.poll(() => ben.heard).toEqual(["abcd"]);
    ben.lan.send("efgh", [HERE]);
    await expect.poll(() => anna.heard).toEqual(["efgh"]);
    ben.lan.stop();
    await expect.poll(() => anna.peers).toBe(0);
    await ben.lan.start();
    await expect.poll(() => anna.peers).toBe(1);
    anna.lan.send("ijkl");
    // The same Device lives on through stop and start, so its first line is still in the list.
    await expect.poll(() => ben.heard).toEqual(["abcd", "ijkl"]);
  });

  it("share one start, and a stop overtakes it", async () => {
    const { lan } = device();
    // The second call comes while the first is still opening, and waits for that same attempt.
    const starts = [lan.start(), lan.start()];
    await Promise.all(starts);
    const { port } = lan;
    expect(port).toBeGreaterThan(0);
    await lan.start();
    expect(lan.port).toBe(port);
    lan.stop();
    // The stop below comes before the socket is open. The start then sees that the count of stops
    // has changed, and closes its own server.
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
  // Only the timeouts are faked; the socket itself works in real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const server = new DuplexLineServer(() => {});
    open.push({ close: () => server.close() });
    const socket = connect(await server.start(), HERE);
    await once(socket, "connect");
    await vi.waitUntil(() => server.sessions.count === 1);
    for (let i = 0; i < 4; i += 1) {
      // Four steps add up to the idle limit less 800 ms, and the last 800 below complete it. Had a
      // write counted as a sign of life, the session would outlast that.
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
