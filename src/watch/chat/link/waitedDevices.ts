// Which of the crew's devices a message, or the news that it was read, must reach.
import type { ChatFacts, ChatMember } from "../chatFacts.ts";
import { isCrewThread, type Peers, peersOf } from "../chatThreads.ts";

/** Those that a message of the thread is for; a flotilla's and a post's go to nobody here. */
export function messageTakers(facts: ChatFacts, thread: string): string[] {
  if (isCrewThread(thread)) return crewTakers(facts);
  const peers = peersOf(thread);
  return peers ? idsOf(facts.members, (member) => member.chat && member.key && isPeer(member, peers)) : [];
}

/** Those that are to know what was read here: of a direct thread this account's other devices. */
export function readTakers(facts: ChatFacts, isDirect: boolean): string[] {
  return isDirect ? idsOf(facts.members, ({ chat, account }) => chat && account === facts.account) : crewTakers(facts);
}

const crewTakers = ({ members }: ChatFacts) => idsOf(members, ({ chat, account }) => chat && account !== null);
const isPeer = ({ account }: ChatMember, peers: Peers) => account !== null && peers.includes(account);
const idsOf = (members: readonly ChatMember[], takes: (member: ChatMember) => boolean) =>
  members.filter(takes).map(({ id }) => id);
