// The stages of chat and of the account's calls: both hear the crew through the link, and neither knows it.

import type { CrewStepContext } from "../context.ts";
import type { CoreInput } from "../input.ts";
import type { AccountCallsPart } from "./crewContracts.ts";
import { guarded } from "./guarded.ts";
import { crewed, type Stage } from "./stage.ts";
import type { StepFrame } from "./stepFrame.ts";

const CHAT_ERROR = "chat-error";
const CALLS_ERROR = "calls-error";

export const chatStages = {
  /** A call may be the account's or the crew's. The account is asked first, and the crew link hears only of its own. */
  callPressed: crewed(
    ["calls"],
    ({ calls }, step, _parts, _core, c) => {
      // The link still gets its step, but as a mere wake at the same time, so it cannot act on a
      // call that is not its own. step.input keeps the command.
      if (pressesCall(calls, c, step.input)) step.localInput = { kind: "wake", t: c.t, m: c.m };
    },
    { kind: CALLS_ERROR },
  ),

  chat: crewed(
    ["chat"],
    ({ chat, link }, { input, crewRan, crewNews, deadlines, sections, logs }, _parts, _core, c) => {
      // Without a run of the crew link there is no fresh news, and the section is left unset.
      if (!crewRan) return;
      // One item that fails costs no other.
      const take = (run: () => void) => guarded(logs, CHAT_ERROR, run);
      const command = ownCommand(input, "chat.");
      // The user's command goes before the news, and the chat's own step comes last, so that step
      // already knows both.
      if (command) take(() => chat.intent(c, command));
      if (input.kind === "ui" && input.state === "gone") take(() => chat.pageGone());
      for (const news of crewNews) {
        if (news.kind === "chat-item") take(() => chat.frame(c, news.from, news.item));
        else if (news.kind === "signed-out") take(() => chat.signOut(c));
        else if (news.topic === "inbox" && (news.event ?? "chat") === "chat") take(() => chat.serverEvent());
      }
      // A resting link stops the chat's own work and its deadline, so the chat causes no wake.
      // Commands and news above are still taken.
      if (!link.resting) {
        take(() => chat.step(c, answerIn(input)));
        // Outside the guard on purpose of order: even when the step has failed, its deadline is
        // still asked for and the chat gets another turn.
        deadlines.push(chat.due());
      }
      // Taken last, so the page sees what this very step changed.
      sections.chat = chat.view(c);
    },
    { kind: CHAT_ERROR },
  ),

  calls: crewed(
    ["calls"],
    ({ calls }, { input, crewRan, crewNews, deadlines, sections, logs }, _parts, _core, c) => {
      if (!crewRan) return;
      const take = (run: () => void) => guarded(logs, CALLS_ERROR, run);
      const command = ownCommand(input, "calls.");
      if (command) take(() => calls.intent(c, command));
      for (const news of crewNews) {
        if (news.kind === "server-event" && news.topic === "calls") {
          take(() => calls.event(c, news.event, news.payload));
        }
      }
      // Unlike the chat's, this step and its deadline do not wait for the link to stop resting.
      take(() => calls.step(c, answerIn(input)));
      deadlines.push(calls.due());
      sections.calls = calls.view();
    },
    { kind: CALLS_ERROR },
  ),
} satisfies Record<string, Stage>;

/**
 * The chat and the calls are handed network answers here; any other input reaches their step as
 * null, a plain chance to act.
 */
const answerIn = (input: CoreInput): CoreInput | null => (input.kind === "fetched" ? input : null);

/**
 * The prefix includes the dot, so "chat.read" is the chat's and "crew.call-answer" is neither's.
 */
const ownCommand = ({ kind, cmd }: CoreInput, prefix: string) =>
  kind === "command" && cmd?.type.startsWith(prefix) ? cmd : null;

/**
 * True means the account took the call. False leaves the command as it is for the crew link, also
 * for commands that have nothing to do with calls. An answered flag other than true counts as not
 * answered.
 */
function pressesCall(calls: AccountCallsPart, c: CrewStepContext, { kind, cmd }: StepFrame["input"]): boolean {
  if (kind !== "command" || !cmd) return false;
  const { type, id, answered } = cmd;
  if (type === "crew.call-answer") return calls.answer(c, id);
  if (type === "crew.call-decline") return calls.decline(c, id);
  if (type === "crew.call-hangup") return calls.hangup(c, id);
  return type === "crew.ring-seen" && calls.ringSeen(c, id, answered === true);
}
