/*
 * Runs the chat store on an in-memory IndexedDB, with a fake core and account whose callbacks land
 * in module variables. A test plays the core through `tell`, which reaches the store by `hear`,
 * and finds the store's commands in `said`. Keeping is asynchronous, so checks on kept messages
 * wait in `until`. A second `start()` acts as a reload: it shares the database but takes over
 * `hear`, `changed` and `left`, so the earlier store is told nothing more.
 */
import { IDBFactory } from "fake-indexeddb";
import "../../../test/made/madeDatabases.ts";
import { beforeEach, expect, test, vi } from "vitest";
import { type ChatStateView, NO_CHAT } from "../../../src/watch/chat/chatStateView.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import { openChatDb } from "./chatDb.ts";
import { PageChatStore } from "./pageChatStore.ts";

const CREW = "c:v1";

let account: string;
let left: (() => unknown) | null;
let changed: () => void;
let said: unknown[];
let hear: (state: WatchState) => void;

beforeEach(() => {
  globalThis.indexedDB = new IDBFactory();
  account = "ada";
  said = [];
});

/** The page as it starts, over what the device kept. */
function start(): PageChatStore {
  return new PageChatStore({
    open: openChatDb(),
    core: {
      standing: { state: "running" },
      command: (command) => said.push(command),
      onWatchState: (given) => {
        hear = given;
        return () => {};
      },
    },
    account: {
      get snapshot() {
        // Read at each access, so assigning `account` changes the user even before `changed()`
        // tells the store.
        return { user: { id: account } } as never;
      },
      subscribe: (given) => {
        changed = given as () => void;
        return () => {};
      },
      afterAccountExit: (hook) => {
        left = hook;
      },
    },
  });
}

/**
 * `of` defaults to the account at the time of the call. The chat is a new object each time, so
 * even `tell({})` counts as a change.
 */
const tell = (chat: Partial<ChatStateView>, of = account, startId = "1") =>
  hear({ chat: { ...NO_CHAT, ...chat }, crew: { startId, self: { account: of } } } as WatchState);
const message = (n: number, thread = CREW) => {
  return { n, id: `m${n}`, thread, sender: "ben", body: `Line ${n}`, sentAt: n, mine: false };
};
const lines = (store: PageChatStore) => store.messages(CREW).map(({ body }) => body);
const until = (check: () => void) => vi.waitFor(check, { timeout: 20_000 });

test("the core hears that a batch was taken once it is kept, and it is there after a reload", async () => {
  const store = start();
  tell({ batch: [message(8), message(9), message(7, "c:v2")] });
  expect(said).toEqual([]);
  // `upTo` is the `n` of the batch's last entry, 7, not its highest, 9.
  await until(() => expect(said).toEqual([{ type: "chat.seen", upTo: 7 }]));
  expect(store.threads.map(({ id }) => id)).toEqual(["m9", "m7"]);
  tell({ batch: [message(20)] });
  // Lets take() pick up message 20 under start 1. Without this pause the next state would replace
  // that batch unread, and 20 would not be kept.
  await Promise.resolve();
  tell({ batch: [message(10)] }, account, "2");
  // 20 is kept but not reported, as start 2 came before its write had ended.
  await until(() => expect(said.slice(1)).toEqual([{ type: "chat.seen", upTo: 10 }]));
  tell({ stamps: { m9: 5 } });
  const again = start();
  // m9 was moved from 9 to 5, so it now comes before m8 at 8.
  await until(() => expect(lines(again)).toEqual(["Line 9", "Line 8", "Line 10", "Line 20"]));
});

test("nobody finds the messages of an account that left", async () => {
  const store = start();
  tell({ batch: [message(1)] });
  await until(() => expect(lines(store)).toEqual(["Line 1"]));
  account = "ben";
  changed();
  expect([lines(store), store.threads]).toEqual([[], []]);
  // The core still speaks of the one before.
  tell({ batch: [message(2)] }, "ada");
  tell({ batch: [message(3)] });
  // keep() finds ada as the stored owner and clears her messages before it puts m3.
  await until(() => expect(lines(store)).toEqual(["Line 3"]));
  await left?.();
  expect(start().threads).toEqual([]);
});

test("a message is not handed to a core that has no sign-in yet: it would be lost", () => {
  const store = start();
  const message = { type: "chat.send", thread: CREW, body: "Hello" } as const;
  tell({}, "");
  expect([store.send(message), said]).toEqual([false, []]);
  tell({});
  expect(store.send(message)).toBe(true);
  // A partial match, because give() adds an id.
  expect(said).toMatchObject([message]);
});

/** As the core has told of the message that it was given as `n`th. */
const own = (n: number) => ({ ...message(n), id: (said[n - 1] as { readonly id: string }).id, mine: true });
const write = (store: PageChatStore, n: number) => {
  for (let i = 1; i <= n; i += 1) store.send({ type: "chat.send", thread: CREW, body: `Line ${i}` });
};

test("what a core took along when it ended is given to the next one once, and then back to who wrote it", () => {
  const store = start();
  tell({});
  write(store, 2);
  const second = said[1];
  tell({ batch: [own(1)] });
  // Emptied only now: own(1) had to read its id from `said[0]`.
  said = [];
  tell({}, "", "2");
  expect(said).toEqual([]);
  tell({}, account, "2");
  expect([said, store.takeLost(CREW)]).toEqual([[second], []]);
  tell({}, account, "3");
  expect(said).toHaveLength(1);
  expect([store.takeLost("c:v2"), store.takeLost(CREW), store.takeLost(CREW)]).toEqual([[], ["Line 2"], []]);
});

test("what no core had told of when the page ended is given again by the next page, as the same message", async () => {
  const store = start();
  tell({});
  write(store, 2);
  const second = said[1];
  tell({ batch: [own(1)] });
  await until(() => expect(lines(store)).toEqual(["Line 1"]));
  said = [];
  start();
  tell({});
  // Equality covers the id too, which makes it the same message and not a copy.
  await until(() => expect(said).toEqual([second]));
});

test("all that a full device could not keep goes back to who wrote it, and nothing that it kept", () => {
  const store = start();
  tell({});
  write(store, 3);
  tell({ batch: [own(1)], refusedSend: { n: 2, thread: CREW, code: "full" } });
  expect([store.takeLost(CREW), store.takeLost(CREW)]).toEqual([["Line 2", "Line 3"], []]);
});
