// What is used of the client library for live topics, which brings no types.
declare module "phoenix" {
  export class Socket {
    constructor(url: string, options?: { readonly params?: Readonly<Record<string, string>> });
    connect(): void;
    disconnect(): void;
    /** `params`: asked for at each join. */
    channel(topic: string, params: () => object): Channel;
  }
  export interface Channel {
    readonly state: "closed" | "errored" | "joined" | "joining" | "leaving";
    join(): unknown;
    leave(): unknown;
    on(event: string, hear: (payload: unknown) => void): number;
    push(event: string, payload: object): unknown;
  }

  interface Message {
    readonly join_ref: string | null;
    readonly ref: string | null;
    readonly topic: string;
    readonly event: string;
    readonly payload: object;
  }
  /** The form of its messages. */
  export const Serializer: {
    encode(message: Message, done: (text: string) => void): void;
    decode(text: string, done: (message: Message) => void): void;
  };
}
