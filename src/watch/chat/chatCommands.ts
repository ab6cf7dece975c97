// What each command of the page does in chat.
import { asText, listOf } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { CrewStepContext } from "../context.ts";
import type { CoreCommand } from "../input.ts";
import type { ChatCommand } from "./chatCommand.ts";
import { takeNames } from "./chatNotices.ts";
import { pageSeen } from "./chatSection.ts";
import type { ChatState } from "./chatState.ts";
import { crewThread, isUuid, peerOf } from "./chatThreads.ts";
import { sayHave } from "./link/catchUp.ts";
import { readHere } from "./messages/readHere.ts";
import { writeMessage } from "./messages/writeMessage.ts";
import type { OlderAsk } from "./server/serverLane.ts";

/**
 * Bounds both the wanted older pages and the threads in `leftWanted`; beyond it the oldest ask is
 * dropped.
 */
const ASKS_MAX = 8;

type Take = (chat: ChatState, c: CrewStepContext, command: CoreCommand) => void;

/**
 * Keyed by every type in `ChatCommand`, so a command added there without an entry here does not
 * compile. The fields still arrive unchecked, hence the tests inside the entries.
 */
const TAKES: Readonly<Record<ChatCommand["type"], Take>> = {
  "chat.viewing": (chat, c) => {
    // The thread is read from the device's state, not from the command.
    const { viewing, facts } = chat.device;
    if (viewing === null) return;
    chat.nameWaits.delete(viewing);
    if (facts.vessel && viewing === crewThread(facts.vessel.id)) sayHave(chat, c);
  },
  "chat.pushed": (chat) => {
    chat.fetchWanted = true;
  },
  "chat.send": (chat, c, command) => writeMessage(chat, c, command),
  "chat.read": (chat, c, { thread, ids }) => {
    if (typeof thread === "string") readHere(chat, c, thread, listOf(ids).filter(isUuid));
  },
  "chat.seen": (chat, c, { upTo }) => {
    if (isFiniteNumber(upTo)) pageSeen(chat, c, upTo);
  },
  "chat.older": (chat, _, { thread, before, beforeId }) => {
    if (typeof thread !== "string" || !isFiniteNumber(before)) return;
    const ask: OlderAsk = { thread, before, beforeId: isUuid(beforeId) ? beforeId : null };
    // The same thread and `before` asked again replaces the earlier ask and moves to the end, even
    // when `beforeId` differs. A ninth ask pushes out the first.
    const others = chat.older.filter((one) => one.thread !== thread || one.before !== before);
    chat.older = [...others, ask].slice(-ASKS_MAX);
  },
  "chat.flotillas": (chat, _, { flotillas }) => takeNames(chat, "fl", flotillas),
  "chat.posts": (chat, _, { posts }) => takeNames(chat, "pn", posts),
  "chat.left": ({ leftWanted, account }, _, command) => {
    const thread = asText(command.thread);
    if (thread === null || peerOf(thread, account) === null) return;
    // A Set iterates in the order of insertion, so deleting before adding makes a repeated thread
    // the newest. The loop below then drops from the front: with eight held, a ninth thread
    // removes just the one asked for longest ago.
    leftWanted.delete(thread);
    leftWanted.add(thread);
    for (const oldest of leftWanted) {
      if (leftWanted.size <= ASKS_MAX) break;
      leftWanted.delete(oldest);
    }
  },
};

export function takeChatCommand(chat: ChatState, c: CrewStepContext, command: CoreCommand): void {
  // An own-key check keeps out the core's other commands and inherited names such as `toString`;
  // the cast relies on it.
  if (Object.hasOwn(TAKES, command.type)) TAKES[command.type as ChatCommand["type"]](chat, c, command);
}
