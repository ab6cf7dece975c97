// What a page tells the core's chat.

export type ChatCommand =
  /** The thread that is on screen; null: none is. */
  | { readonly type: "chat.viewing"; readonly thread: string | null }
  /** The server told the device of something new. */
  | { readonly type: "chat.pushed"; readonly [field: string]: unknown }
  /** `id`: a UUID. Given again, also to a core that has started anew, it is one message. */
  | { readonly type: "chat.send"; readonly thread: string; readonly body: string; readonly id?: string }
  /** These messages were on screen. */
  | { readonly type: "chat.read"; readonly thread: string; readonly ids: readonly string[] }
  /** The page has kept every message up to this number. */
  | { readonly type: "chat.seen"; readonly upTo: number }
  /** The messages before this one are wanted from the server. `before`: its sent time. */
  | { readonly type: "chat.older"; readonly thread: string; readonly before: number; readonly beforeId?: string }
  /** The names by which notifications call flotillas and posts. */
  | { readonly type: "chat.flotillas"; readonly flotillas: readonly NamedThread[] }
  | { readonly type: "chat.posts"; readonly posts: readonly NamedThread[] }
  /** How many messages the other one takes before a reply is to be asked. */
  | { readonly type: "chat.left"; readonly thread: string };

export interface NamedThread {
  readonly id: string;
  readonly name: string;
}
