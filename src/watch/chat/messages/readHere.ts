// Messages that were on screen here: this account's other devices, the crew and the server learn of it.
import type { CrewStepContext } from "../../context.ts";
import { chatItem } from "../chatItem.ts";
import type { ChatState } from "../chatState.ts";
import { isCrewThread, peersOf } from "../chatThreads.ts";
import { forgetOwed, owe } from "../link/owedItems.ts";
import { readTakers } from "../link/waitedDevices.ts";
import type { ChatReadItem } from "../store/chatEntry.ts";
import { setReadItems } from "./readItems.ts";
import { becomeRead } from "./unread.ts";

/**
 * The handler in chatFrames.ts reads no more than 50 ids of an item yet acknowledges it whole, so
 * a larger number here would lose the rest.
 */
const ITEM_IDS_MAX = 50;
const ITEMS_IDS_MAX = 4000;
const SERVER_IDS_MAX = 2000;

export function readHere(chat: ChatState, c: CrewStepContext, thread: string, ids: readonly string[]): void {
  if (ids.length === 0) return;
  for (const id of ids) becomeRead(chat, c, thread, id);
  if (isCrewThread(thread)) tellDevices(chat, c, ids, false);
  else if (peersOf(thread)) tellDevices(chat, c, ids, true);
  oweServer(chat, thread, ids);
}

function tellDevices(chat: ChatState, c: CrewStepContext, ids: readonly string[], isDirect: boolean): void {
  const takers = readTakers(chat.device.facts, isDirect);
  if (takers.length === 0) return;
  const items = [...chat.readItems];
  // 120 ids make three items, of 50, 50 and 20, each acknowledged by itself.
  for (let at = 0; at < ids.length; at += ITEM_IDS_MAX) {
    const some = ids.slice(at, at + ITEM_IDS_MAX);
    const item: ChatReadItem = { i: itemId(c), ids: some, o: takers, t: c.t, ...(isDirect && { d: 1 }) };
    items.push(item);
    for (const to of takers) owe(chat, c, to, { kind: "read", id: item.i }, 1);
    const sent = [chatItem("chat-read", { id: item.i, ids: some })];
    // Reads of a direct thread go to each taker by its id; an outbox entry without `to` is for the
    // whole crew.
    if (isDirect) chat.outbox.push(...takers.map((to) => ({ items: sent, to })));
    else chat.outbox.push({ items: sent });
  }
  let held = items.reduce((sum, item) => sum + item.ids.length, 0);
  // Whole items go, oldest first, with the new ones already counted: 4120 ids in items of 50 lose
  // three items and end at 3970.
  while (held > ITEMS_IDS_MAX) {
    const oldest = items.shift();
    if (!oldest) break;
    held -= oldest.ids.length;
    for (const to of oldest.o) forgetOwed(chat, to, "read", oldest.i);
  }
  setReadItems(chat, items);
}

/**
 * Padding gives each byte two places, 5 as 05 and 255 as 73, so an id has 18 characters and
 * different bytes never give the same one.
 */
const itemId = (c: CrewStepContext): string =>
  Array.from(c.rand(9), (byte) => byte.toString(36).padStart(2, "0")).join("");

function oweServer(chat: ChatState, thread: string, ids: readonly string[]): void {
  const { readsOwed } = chat;
  const owed = readsOwed.get(thread) ?? new Set<string>();
  for (const id of ids) {
    // Taking the id out first moves it to the end of the set, so the trimming below starts with
    // those read longest ago in the thread.
    owed.delete(id);
    owed.add(id);
  }
  readsOwed.set(thread, owed);
  let over = [...readsOwed.values()].reduce((sum, { size }) => sum + size, 0) - SERVER_IDS_MAX;
  // With 2030 ids owed, 30 go. They are taken thread by thread in the map's order, not by age
  // across threads, and a thread left empty goes too.
  for (const [name, list] of readsOwed) {
    for (const id of list) {
      if (over <= 0) break;
      list.delete(id);
      over -= 1;
    }
    if (list.size === 0) readsOwed.delete(name);
  }
  keepReadsOwed(chat);
}

export function keepReadsOwed({ readsOwed, store }: ChatState): void {
  store.set("rd", Object.fromEntries([...readsOwed].map(([thread, ids]) => [thread, [...ids]])));
}
