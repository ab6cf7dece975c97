// What chat costs a step that has nothing for it, and the loading of a long history.
import { bench, describe } from "vitest";
import { account, MadeChatCrew, VESSEL } from "../../../test/made/madeChat.ts";
import { crewThread } from "./chatThreads.ts";
import { ChatStore } from "./store/chatStore.ts";

const KNOWN = 50_000;
const UNREAD = 2000;
const thread = crewThread(VESSEL);

const crew = new MadeChatCrew();
const device = crew.device("ada", "a");
/**
 * Zero-padded, so that the ids sort as text in the order of `n`.
 */
const idOf = (n: number) => `0b0a0000-0000-7000-8000-${String(n).padStart(12, "0")}`;
const store = ChatStore.load(device.c);
for (let n = 0; n < KNOWN; n += 1) {
  store.add(device.c, { i: idOf(n), h: thread, s: device.c.t + n }, { f: account("b"), b: `Line ${n}` });
  // Releases the first 48,000; the newest 2,000 stay as the unread ones.
  if (n < KNOWN - UNREAD) store.release(device.c, idOf(n));
}
// Newest first, from number 49,999 down to 48,000: the same messages that the loop did not
// release.
store.set("un", {
  [thread]: Array.from({ length: UNREAD }, (_, i) => [idOf(KNOWN - 1 - i), null, device.c.t]),
});
// The store and the account are written before the restart, since the device starts again from
// what was kept.
store.flush(device.c);
device.c.kvPut("chat.uid", JSON.stringify({ u: device.account }));
device.restart();
device.step();

describe("50,000 known messages, 2,000 of them unread", () => {
  bench("a step with nothing for chat", () => {
    // Time moves on by 1 in each round, and null stands for no command.
    device.c.pass(1);
    device.engine.step(device.c, null);
    device.engine.view(device.c);
  });
  bench("loading them", () => {
    ChatStore.load(device.c);
  });
});
