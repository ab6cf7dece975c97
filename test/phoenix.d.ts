/**
 * Types the phoenix serializer, which hands what it encodes or decodes to a callback instead of
 * returning it.
 */
declare module "phoenix" {
  interface Message {
    readonly join_ref: string | null;
    readonly ref: string | null;
    readonly topic: string;
    readonly event: string;
    readonly payload: object;
  }
  export const Serializer: {
    encode(message: Message, done: (text: string) => void): void;
    decode(text: string, done: (message: Message) => void): void;
  };
}
