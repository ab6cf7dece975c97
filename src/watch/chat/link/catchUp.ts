// The crew's devices give each other the lines that one of them lacks.
import type { CrewStepContext } from "../../context.ts";
import type { ChatMember } from "../chatFacts.ts";
import { chatItem } from "../chatItem.ts";
import type { ChatState } from "../chatState.ts";
import { crewThread } from "../chatThreads.ts";
import type { ChatEntry } from "../store/chatEntry.ts";
import { isAfter, type LinePlace } from "../store/newestLines.ts";
import { lineItem } from "./lineItem.ts";
import { owe } from "./owedItems.ts";

/** Lines in one answer. Who got so many says again what it has. */
const ANSWER_MAX = 200;

/** To every member that is heard. */
export function sayHave(chat: ChatState, c: CrewStepContext): void {
  const { vessel, members } = chat.device.facts;
  if (vessel && members.some(({ heard }) => heard)) {
    chat.outbox.push({ items: [haveItem(vessel.id, newestHere(chat, c, vessel.id))] });
  }
}

/** To one member after its full answer. `last`: the answer's last line, which this device may date to the future. */
export function askOn(chat: ChatState, c: CrewStepContext, to: string, vesselId: string, last: LinePlace): void {
  const newest = newestHere(chat, c, vesselId);
  chat.outbox.push({ items: [haveItem(vesselId, isAfter(last, newest) ? last : newest)], to });
}

const newestHere = ({ store }: ChatState, c: CrewStepContext, vesselId: string): LinePlace =>
  store.newest.of(crewThread(vesselId), c.t);

const haveItem = (v: string, { s: t, i: id }: LinePlace) => chatItem("chat-have", { v, t, id });

/** Gives a member the lines after the one that it has; none from before its account joined. */
export function answerHave(chat: ChatState, c: CrewStepContext, to: ChatMember, has: LinePlace): void {
  const { vessel } = chat.device.facts;
  if (!vessel) return;
  const thread = crewThread(vessel.id);
  const lacks = ({ h, b, s, i }: ChatEntry) =>
    h === thread && b !== undefined && s >= to.since && isAfter({ s, i }, has);
  const lines = [...chat.store.live.values()].filter(lacks).sort((a, b) => (isAfter(a, b) ? 1 : -1));
  const some = lines.slice(0, ANSWER_MAX);
  const items = some.flatMap((entry, place) => {
    const item = lineItem(chat, c, entry, place === ANSWER_MAX - 1);
    if (!item) return [];
    if (!entry.o?.includes(to.id)) {
      entry.o = [...(entry.o ?? []), to.id];
      chat.store.touch(entry);
    }
    owe(chat, c, to.id, { kind: "msg", id: entry.i }, 1);
    return [item];
  });
  if (items.length === 0) return;
  chat.outbox.push({ items, to: to.id });
  c.log("chat", { action: "answer", to: to.id, lines: items.length });
}
