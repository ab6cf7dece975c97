// The backend's live topics on which pages speak to each other. There is one connection, while a topic is open.
import type { Socket } from "phoenix";
import { isRecord } from "../../src/json.ts";
import type { Release } from "../../storage/listeners.ts";
import { backendClient } from "./backendClient.ts";
import { backendSettings } from "./buildSettings.ts";

export interface LiveTopic {
  /** It is joined: what is sent goes out. */
  readonly isReady: boolean;
  send(event: string, payload: object): void;
  close(): void;
}

let opened: Promise<Socket> | null = null;
let topics = 0;

async function openSocket(): Promise<Socket> {
  const { Socket: LiveSocket } = await import("phoenix");
  const url = `${backendSettings.url.replace(/^http/, "ws").replace(/\/+$/, "")}/realtime/v1`;
  const socket = new LiveSocket(url, { params: { apikey: backendSettings.key } });
  socket.connect();
  return socket;
}

/** Hears what the others say on a topic, never what this page said. */
export async function openLiveTopic(name: string, hear: (event: string, payload: unknown) => void): Promise<LiveTopic> {
  topics += 1;
  opened ??= openSocket();
  const opening = opened;
  const socket = await opening.catch((error) => {
    // Its script comes over the network too: the next topic tries again.
    topics -= 1;
    if (opened === opening) opened = null;
    throw error;
  });
  const token = () => backendClient.session?.access_token ?? "";
  const channel = socket.channel(`realtime:${name}`, () => ({
    config: { broadcast: { ack: false, self: false }, private: true },
    access_token: token(),
  }));
  channel.on("broadcast", (said) => {
    if (isRecord(said) && typeof said.event === "string") hear(said.event, said.payload);
  });
  channel.join();
  // Who listens is let in for as long as the sign-in lasts.
  const release: Release = backendClient.onSession(({ event }) => {
    if (event === "TOKEN_REFRESHED" && channel.state === "joined")
      channel.push("access_token", { access_token: token() });
  });
  return {
    get isReady() {
      return channel.state === "joined";
    },
    send: (event, payload) => void channel.push("broadcast", { type: "broadcast", event, payload }),
    close() {
      release();
      channel.leave();
      topics -= 1;
      if (topics > 0) return;
      opened = null;
      socket.disconnect();
    },
  };
}
