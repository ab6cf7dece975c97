// What the stream hub asks of the host that owns the sockets and devices, and what it hears back.
import type { SerialTransport } from "./streamSource.ts";

/** `sid` names a stream; no two streams ever have the same one. */
export type StreamRequest = { readonly kind: "stream"; readonly sid: string } & (
  | {
      readonly op: "open";
      readonly transport: "tcp";
      readonly host: string;
      readonly port: number;
      readonly connectMs: number;
    }
  | { readonly op: "open"; readonly transport: "udp"; readonly port: number }
  | {
      readonly op: "open";
      readonly transport: SerialTransport;
      readonly deviceId?: string;
      readonly address?: string;
      readonly baud: number;
    }
  | { readonly op: "subscribe"; readonly service: string; readonly characteristic: string }
  | { readonly op: "close" }
);

/**
 * What happened to a stream: "opened", "closed", "devices" or "services"; every other `op` brings data. The host of a
 * phone is a program of its own, so the fields are unread until the hub has looked at them.
 */
export type StreamEvent = { readonly sid: string; readonly op: string; readonly [field: string]: unknown };

/** A stream event, or a word of the host: "start" with the fields of a source, "stop", or "network" with its facts. */
export type HubInput = { readonly op: string; readonly [field: string]: unknown };

export type StreamState = "connecting" | "connected" | "no-data" | "disconnected" | "error";

export interface StreamSinks {
  request(request: StreamRequest): void;
  /** `timeMs` is wall time. */
  line(timeMs: number, sentence: string, source: string): void;
  /** What an adapter sends that speaks NMEA 2000 in binary. Without this its bytes are dropped. */
  binary?(timeMs: number, bytes: Uint8Array, source: string, sid: string): void;
  state(state: StreamState, message: string, source: string): void;
}

export interface StreamTimings {
  readonly connectMs: number;
  /** After this silence a connection counts as dead, and a UDP port as quiet. */
  readonly noDataMs: number;
  readonly retryFirstMs: number;
  readonly retryCapMs: number;
}

export const DEFAULT_TIMINGS: StreamTimings = {
  connectMs: 1200,
  noDataMs: 20_000,
  retryFirstMs: 1000,
  retryCapMs: 30_000,
};
