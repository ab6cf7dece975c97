// Which device sends which of the boat's readings: every device comes to the same answer by itself.
import {
  ALL_GROUPS,
  BOAT_PRESSURE,
  bit,
  groupsIn,
  RELAY_GROUPS,
  type RelayGroup,
  SPEAKS_WANTS,
  WANT_FIX,
  WANT_LIVE,
} from "../../../crew/relayGroups.ts";
import { MissingGroups, NEED_GRACE_MS } from "./missingGroups.ts";
import type { MemberWants, RelayAdvert } from "./relayAdvert.ts";
import type { MemberRelayFacts, RelayDecision, RelayFacts } from "./relayFacts.ts";
import { bestSource, type Rank, SourceElection } from "./sourceElection.ts";

interface Heard {
  readonly advert: RelayAdvert;
  readonly frame: { readonly dev: string; readonly seq: number };
  /** Since when it has been needing each group. */
  readonly needSinceM: ReadonlyMap<RelayGroup, number>;
}

/** Keeps nothing across a restart: the next adverts tell all of it again. */
export class InstrumentRelay {
  private readonly heard = new Map<string, Heard>();
  private readonly election = new SourceElection();
  private missing = new MissingGroups();
  /** Since when this device has each group to share. */
  private readonly haveSinceM = new Map<RelayGroup, number>();
  private sending = 0;
  /** Groups that this device has sent, and that are still recent here. */
  private sentHeld = 0;
  /** Groups that it sent until its instruments went silent: they are no longer told as had. */
  private lost = 0;
  private lastM = 0;

  // ---- what members say of themselves

  /** `frame`: which one brought the advert. An older one of the same device changes nothing. */
  observe(member: string, advert: RelayAdvert, m: number, frame: { readonly dev: string; readonly seq: number }): void {
    const before = this.heard.get(member);
    if (before?.frame.dev === frame.dev && frame.seq < before.frame.seq) return;
    const needs = groupsIn(advert.need);
    const needSinceM = new Map(needs.map((group) => [group, before?.needSinceM.get(group) ?? m] as const));
    this.heard.set(member, { advert, frame, needSinceM });
  }

  /** One that does not say so wants everything. */
  wantsOf(member: string, selfId: string): MemberWants {
    const advert = this.heard.get(member)?.advert;
    if (!advert || !has(advert.need, SPEAKS_WANTS)) return { live: true, groups: ALL_GROUPS, fix: true };
    const live = has(advert.need, WANT_LIVE);
    const use = advert.use.get(selfId) ?? 0;
    return { live, groups: live ? ALL_GROUPS : (use | advert.need) & ALL_GROUPS, fix: has(use, WANT_FIX) };
  }

  /** It takes something from this device. */
  fedBy(member: string, selfId: string): boolean {
    return (this.heard.get(member)?.advert.use.get(selfId) ?? 0) !== 0;
  }

  /** Its build says what it wants. */
  speaks(member: string): boolean {
    return has(this.needOf(member), SPEAKS_WANTS);
  }

  screenOff(member: string): boolean {
    return this.speaks(member) && !has(this.needOf(member), WANT_LIVE);
  }

  /** Its screen is off, and it takes nothing from anybody. */
  quiet(member: string): boolean {
    const use = [...(this.heard.get(member)?.advert.use.values() ?? [])];
    return this.screenOff(member) && !has(this.needOf(member), ALL_GROUPS) && use.every((mask) => mask === 0);
  }

  private needOf(member: string): number {
    return this.heard.get(member)?.advert.need ?? 0;
  }

  /** The member has gone, or is another device now. */
  forget(member: string): void {
    this.heard.delete(member);
    this.election.forget(member);
  }

  /** Another crew: it begins anew. */
  clear(): void {
    this.heard.clear();
    this.election.clear();
    this.missing = new MissingGroups();
    this.haveSinceM.clear();
    this.sending = 0;
    this.sentHeld = 0;
    this.lost = 0;
  }

  // ---- the decision

  step(facts: RelayFacts, m: number): RelayDecision {
    this.lastM = m;
    const present = facts.members.filter(({ heard }) => heard);
    for (const group of RELAY_GROUPS) this.elect(group, facts, present, m);
    for (const group of RELAY_GROUPS) {
      if (!has(facts.have, bit(group))) this.haveSinceM.delete(group);
      else if (!this.haveSinceM.has(group)) this.haveSinceM.set(group, m);
    }
    const wants = new Map(facts.members.map(({ id }) => [id, this.wantsOf(id, facts.selfId)] as const));
    const { send, positionToQuiet } = this.sendNow(facts, present, wants, m);
    this.noteSent(facts, send);
    return {
      send,
      positionToQuiet,
      chosen: new Map(this.election.chosen),
      advert: this.advert(facts, present, m),
      wants,
    };
  }

  private elect(group: RelayGroup, facts: RelayFacts, present: readonly MemberRelayFacts[], m: number): void {
    const mask = bit(group);
    const givesFresh = ({ fresh }: MemberRelayFacts) => has(fresh, mask);
    const sources = {
      fresh: present.filter(givesFresh).map(idOf),
      anyFresh: facts.members.filter(givesFresh).map(idOf),
      isRecent: (id: string) => present.some((member) => member.id === id && has(member.recent, mask)),
      rankOf: this.ranking(group, facts, present),
    };
    this.election.step(group, sources, m);
  }

  private ranking(group: RelayGroup, facts: RelayFacts, present: readonly MemberRelayFacts[]): (id: string) => Rank {
    const mask = bit(group);
    const own = has(facts.local, mask) ? undefined : this.election.chosen.get(group);
    return (id) => {
      const isSelf = id === facts.selfId;
      const advert = this.heard.get(id)?.advert;
      const isBoats = isSelf ? facts.boatPressure : has(advert?.have ?? 0, BOAT_PRESSURE);
      const claims = present.filter((member) => has(this.heard.get(member.id)?.advert.use.get(id) ?? 0, mask)).length;
      return {
        tier: group === "pressure" && isBoats ? 1 : 0,
        claims: claims + Number(own === id),
        reach: isSelf ? facts.reach : (advert?.reach ?? 0),
      };
    };
  }

  private sendNow(
    facts: RelayFacts,
    present: readonly MemberRelayFacts[],
    wants: ReadonlyMap<string, MemberWants>,
    m: number,
  ): Pick<RelayDecision, "send" | "positionToQuiet"> {
    if (facts.members.length === 0) return { send: 0, positionToQuiet: false };
    const held = groupsIn(facts.have).filter(
      (group) =>
        this.isSender(group, facts, present) ||
        present.some(({ id }) => has(this.heard.get(id)?.advert.use.get(facts.selfId) ?? 0, bit(group))) ||
        present.some(({ id }) => m >= this.answerM(id, group)),
    );
    const could = held.reduce((mask, group) => mask | bit(group), 0);
    const all = [...wants.values()];
    const position = bit("position");
    const isQuietTaker = ({ live, groups }: MemberWants) => !live && !has(groups, position);
    return {
      send: could & all.reduce((mask, { groups }) => mask | groups, 0),
      positionToQuiet: has(could, position) && all.some(isQuietTaker),
    };
  }

  /** Of all that have the group, the one that gives it to everybody. Whoever sends already goes on. */
  private isSender(group: RelayGroup, facts: RelayFacts, present: readonly MemberRelayFacts[]): boolean {
    const rankOf = this.ranking(group, facts, present);
    const having = present.filter(({ id }) => has(this.heard.get(id)?.advert.have ?? 0, bit(group)));
    const contenders = [
      { id: facts.selfId, isSending: this.sending !== 0 },
      ...having.map(({ id, fresh }) => ({ id, isSending: fresh !== 0 })),
    ];
    const topTier = Math.max(...contenders.map(({ id }) => rankOf(id).tier));
    const top = contenders.filter(({ id }) => rankOf(id).tier === topTier);
    const sending = top.filter(({ isSending }) => isSending);
    return bestSource((sending.length > 0 ? sending : top).map(idOf), rankOf) === facts.selfId;
  }

  /** When this device answers a member's need, if nobody did before. The member may not hear the one that sends. */
  private answerM(member: string, group: RelayGroup): number {
    const needSinceM = this.heard.get(member)?.needSinceM.get(group) ?? Number.POSITIVE_INFINITY;
    const haveSinceM = this.haveSinceM.get(group) ?? Number.POSITIVE_INFINITY;
    return Math.max(needSinceM, haveSinceM + NEED_GRACE_MS) + NEED_GRACE_MS;
  }

  /** Instruments that go silent lose their groups one after the other: with the last one all count as lost. */
  private noteSent({ have, haveRecent }: RelayFacts, send: number): void {
    this.sentHeld = (this.sentHeld | this.sending) & haveRecent;
    this.sending = send;
    if (this.sentHeld !== 0 && !has(have, this.sentHeld)) this.lost |= this.sentHeld;
    this.lost &= haveRecent & ~have;
  }

  private advert(facts: RelayFacts, present: readonly MemberRelayFacts[], m: number): RelayAdvert {
    const { local, localRecent, standby, members, live, judges, have, haveRecent, boatPressure, reach } = facts;
    // An alarm that asks for a stand-by does not count on its own reading, which grows old.
    const own = (local | localRecent) & ~standby;
    const fresh = members.reduce((mask, member) => mask | member.fresh, 0);
    const mine = live ? ALL_GROUPS : facts.alarmGroups;
    const needing = this.missing.step(own | fresh, m) & mine;
    const hasBoats = boatPressure && has(have, bit("pressure"));
    return {
      have: have | (haveRecent & ~this.lost) | (hasBoats ? BOAT_PRESSURE : 0),
      need: (judges ? needing : 0) | (live ? WANT_LIVE : 0) | SPEAKS_WANTS,
      reach,
      use: this.takes(facts, present, mine & ~own),
    };
  }

  /** From whom this device takes what. `taken`: the groups that it does not have itself. */
  private takes(facts: RelayFacts, present: readonly MemberRelayFacts[], taken: number): ReadonlyMap<string, number> {
    const use = new Map<string, number>();
    const take = (id: string, mask: number) => use.set(id, (use.get(id) ?? 0) | mask);
    for (const [group, id] of this.election.chosen) if (has(taken, bit(group))) take(id, bit(group));
    for (const group of groupsIn(facts.standby)) {
      if ([...use.values()].some((mask) => has(mask, bit(group)))) continue;
      const having = present.filter(({ id }) => has(this.heard.get(id)?.advert.have ?? 0, bit(group)));
      const best = bestSource(having.map(idOf), this.ranking(group, facts, present));
      if (best !== null) take(best, bit(group));
    }
    for (const id of facts.fixFrom) take(id, WANT_FIX);
    return use;
  }

  /** When the decision can change without a new fact, monotonic ms. */
  due(): number | null {
    const answers = [...this.heard].flatMap(([id, { needSinceM }]) =>
      [...needSinceM.keys()].map((group) => this.answerM(id, group)),
    );
    const times = [...answers, ...this.election.due(), ...this.missing.due(this.lastM)];
    const next = Math.min(...times.filter((m) => m > this.lastM));
    return Number.isFinite(next) ? next : null;
  }
}

const idOf = ({ id }: { readonly id: string }): string => id;

/** Any bit of it. */
const has = (mask: number, bits: number): boolean => (mask & bits) !== 0;
