// What the watch core asks of its host, and what it logs.

export interface HttpRequest {
  readonly kind: "http";
  readonly id: string;
  readonly url: string;
  readonly method?: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string;
  readonly contentType?: string;
  readonly timeoutMs?: number;
  readonly connectTimeoutMs?: number;
  readonly readTimeoutMs?: number;
  readonly writeTimeoutMs?: number;
  readonly callTimeoutMs?: number;
  readonly maxBytes?: number;
  readonly [field: string]: unknown;
}

export interface SocketRequest {
  readonly kind: "socket";
  readonly op: "open" | "send" | "close";
  readonly id: string;
  readonly [field: string]: unknown;
}

/** Every other request. The part that makes one and the host that performs it agree on its fields. */
export interface HostRequest {
  readonly kind: HostRequestKind;
  readonly [field: string]: unknown;
}

export type HostRequestKind =
  | "stream"
  | "notify"
  | "notify-clear"
  | "notice"
  | "ring"
  | "call"
  | "call-notify"
  | "call-open"
  | "speak"
  | "location"
  | "barometer"
  | "camera-share"
  | "camera-stream"
  | "lan"
  | "lan-send"
  | "lan-keep"
  | "internet"
  | "crew-fix"
  | "crew-raise"
  | "crew-silence"
  | "log-upload"
  | "event";

export type CoreRequest = HttpRequest | SocketRequest | HostRequest;

export interface CoreLogRow {
  readonly kind: string;
  readonly [field: string]: unknown;
}

/** How soon the host must keep the snapshot: before it acts on the output, some time later, or not at all. */
export type Persist = "durable" | "lazy" | false;
