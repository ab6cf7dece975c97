// Message ports between processes: a pair within one process, and many numbered ones over one channel.
import type { ShellPort } from "./desktopShell.ts";

type OnMessage = (message: unknown, ports: readonly ShellPort[]) => void;

/** One end. What is posted goes to `send`; whoever holds the other end calls `deliver` and `ended`. */
export class PortEnd implements ShellPort {
  private readonly send: OnMessage;
  private readonly sendClose: () => void;
  private readonly onMessage: OnMessage[] = [];
  private readonly onClose: (() => void)[] = [];
  /** Until the port is started. */
  private held: Parameters<OnMessage>[] | undefined = [];
  private isClosed = false;

  constructor(send: OnMessage, sendClose: () => void) {
    this.send = send;
    this.sendClose = sendClose;
  }

  post(message: unknown, ports: readonly ShellPort[] = []): void {
    if (!this.isClosed) this.send(message, ports);
  }

  on(event: "message", handler: OnMessage): void;
  on(event: "close", handler: () => void): void;
  on(event: "message" | "close", handler: OnMessage | (() => void)): void {
    if (event === "message") this.onMessage.push(handler);
    else this.onClose.push(handler as () => void);
  }

  start(): void {
    const { held = [] } = this;
    this.held = undefined;
    for (const [message, ports] of held) this.deliver(message, ports);
  }

  close(): void {
    if (this.isClosed) return;
    this.ended();
    this.sendClose();
  }

  deliver(message: unknown, ports: readonly ShellPort[] = []): void {
    if (this.isClosed) return;
    if (this.held !== undefined) this.held.push([message, ports]);
    else for (const handler of this.onMessage) handler(message, ports);
  }

  /** The other end is gone, or this one was closed. */
  ended(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    for (const handler of this.onClose) handler();
  }
}

/** Two ends that speak to each other, never within the caller's own work. */
export function messageChannel(): [ShellPort, ShellPort] {
  const end = (other: () => PortEnd) =>
    new PortEnd(
      (message, ports) => queueMicrotask(() => other().deliver(message, ports)),
      () => queueMicrotask(() => other().ended()),
    );
  const first: PortEnd = end(() => second);
  const second: PortEnd = end(() => first);
  return [first, second];
}

/** What travels on the one channel. Stream 0 is the channel's own; each port sent on it opens another. */
interface Packet {
  readonly stream: number;
  readonly message?: unknown;
  readonly opens?: readonly number[];
  readonly closes?: true;
}

/** Carries a port, and the ports posted on it, over a channel that only takes plain messages. */
export class PortStreams {
  readonly main: PortEnd;
  private readonly streams = new Map<number, PortEnd>();
  private readonly send: (packet: Packet) => void;
  private lastStream: number;

  /** `side`: another one at each end, so that both can number their streams. */
  constructor(side: 0 | 1, send: (packet: Packet) => void) {
    this.lastStream = side;
    this.send = send;
    this.main = this.open(0);
  }

  /** What the other end sent. */
  take(packet: unknown): void {
    const { stream, message, opens = [], closes } = packet as Packet;
    const port = this.streams.get(stream);
    if (closes) {
      this.streams.delete(stream);
      port?.ended();
    } else {
      port?.deliver(
        message,
        opens.map((opened) => this.open(opened)),
      );
    }
  }

  /** The channel is gone. */
  ended(): void {
    const ports = [...this.streams.values()];
    this.streams.clear();
    for (const port of ports) port.ended();
  }

  private open(stream: number): PortEnd {
    const port = new PortEnd(
      (message, ports) => {
        const opens = ports.map((sent) => this.carry(sent));
        this.send({ stream, message, ...(opens.length > 0 && { opens }) });
      },
      () => {
        this.streams.delete(stream);
        this.send({ stream, closes: true });
      },
    );
    this.streams.set(stream, port);
    return port;
  }

  /** Joins a port that is sent away to a stream of its own. Answers the stream's number. */
  private carry(sent: ShellPort): number {
    this.lastStream += 2;
    const stream = this.lastStream;
    const port = this.open(stream);
    port.on("message", (message, ports) => sent.post(message, ports));
    port.on("close", () => sent.close());
    sent.on("message", (message, ports) => port.post(message, ports));
    sent.on("close", () => port.close());
    port.start();
    sent.start();
    return stream;
  }
}
