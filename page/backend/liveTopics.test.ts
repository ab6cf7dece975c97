import { expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { madeBackend } from "../../test/made/madeBackend.ts";

const settings = vi.hoisted(() => ({ url: "", key: "", token: "" }));
vi.mock("./buildSettings.ts", () => ({ backendSettings: settings }));
vi.mock("./backendClient.ts", () => ({
  backendClient: {
    get session() {
      return { access_token: settings.token };
    },
    onSession: () => () => {},
  },
}));
const network = vi.hoisted(() => ({ isOff: false }));
/** The connection's script is fetched when it is needed. */
vi.mock("phoenix", async (original) => {
  const { Socket } = await original<typeof import("phoenix")>();
  return {
    get Socket() {
      if (network.isOff) throw new Error("no network");
      return Socket;
    },
  };
});

test("a page speaks and hears on a topic of its flotilla", async () => {
  const { backend, ann, ben } = await madeBackend();
  const boat = { p_device: "0a0a0a0a0a0a", p_proof: "1".repeat(64), p_captain: true };
  await ann.rpc("claim_boat", { ...boat, p_vessel: "v1", p_name: "Wild Duck" });
  await ben.rpc("claim_boat", { ...boat, p_vessel: "v2", p_name: "Gannet" });
  const id = (await ann.rpc("flotilla_create", { p_id: crypto.randomUUID(), p_name: "Summer" })).body;
  await ben.rpc("flotilla_join", { p_code: id });

  // The other one, by the protocol alone.
  const url = `${backend.origin.replace("http", "ws")}/realtime/v1/websocket?apikey=${backend.accounts.key}`;
  const other = new WebSocket(url);
  const said: unknown[][] = [];
  other.on("message", (data) => said.push(JSON.parse(String(data))));
  await new Promise((resolve) => other.on("open", resolve));
  const topic = `realtime:flotilla-${id}`;
  other.send(JSON.stringify(["1", "1", topic, "phx_join", { config: {}, access_token: ben.token }]));
  await expect.poll(() => said.length).toBe(1);

  Object.assign(settings, { url: backend.origin, key: backend.accounts.key, token: ann.token });
  vi.stubGlobal("WebSocket", WebSocket);
  const { openLiveTopic } = await import("./liveTopics.ts");
  network.isOff = true;
  await expect(openLiveTopic(`flotilla-${id}`, () => {})).rejects.toThrow("no network");
  network.isOff = false;
  const heard: unknown[] = [];
  const live = await openLiveTopic(`flotilla-${id}`, (event, payload) => heard.push([event, payload]));
  await expect.poll(() => live.isReady).toBe(true);
  live.send("call", { x: "hers" });
  await expect.poll(() => said.at(-1)?.[4]).toEqual({ event: "call", payload: { x: "hers" } });
  other.send(
    JSON.stringify(["1", "2", topic, "broadcast", { type: "broadcast", event: "call", payload: { x: "his" } }]),
  );
  await expect.poll(() => heard).toEqual([["call", { x: "his" }]]);
  live.close();
  other.close();
});
