// When this device tells its crew what it has of the boat's readings and what it needs, and what it does when others tell it.
import type { CrewStepContext } from "../../../context.ts";
import type { CrewDemand } from "../../instruments/crewDemand.ts";
import { advertBody, parseAdvert, type RelayAdvert } from "../../instruments/relayAdvert.ts";
import { QUIET_FRESH_MS } from "../../transport/hearing.ts";
import type { AdvertBody, HeardItem } from "../../wire/crewItem.ts";
import { crewOf, type Link, others, type SendHow } from "../linkState.ts";
import { alarmFed, fixTakers, gridMembers, onGrid, tellQuiet, type WantsLink } from "./memberWants.ts";

const REFRESH_MS = 30_000;
/** While something from the crew is judged here. */
const REFRESH_ALARM_MS = 10_000;
/** A changed advert goes so many times more: without it a member may send what nobody takes. */
const REPEATS = 2;
const REPEAT_MS = 1000;
/** A member back from a longer silence has missed adverts, or forgotten them. */
const READVERT_QUIET_MS = 20_000;

export interface AdvertFields {
  /** The latest; null before the first decision in a crew. */
  advert: AdvertBody | null;
  /** The text of the one last sent; empty when it has to go anew. */
  advertSent: string;
  advertSentM: number;
  repeatsOwed: number;
}

export const newAdverts = (): AdvertFields => ({
  advert: null,
  advertSent: "",
  advertSentM: Number.NEGATIVE_INFINITY,
  repeatsOwed: 0,
});

type AdvertLink = Link & WantsLink & AdvertFields;

export function sendAdvert(link: AdvertLink, c: CrewStepContext, how?: SendHow): void {
  if (!link.advert) return;
  link.advertSentM = c.m;
  link.send(c, "lnk", link.advert, how);
}

export function advertise(link: AdvertLink, c: CrewStepContext, advert: RelayAdvert): number | null {
  link.advert = advertBody(advert);
  const text = JSON.stringify(link.advert);
  const isChanged = text !== link.advertSent;
  if (isChanged) link.repeatsOwed = REPEATS;
  if (others(link).length === 0) return null;

  const onTheGrid = gridMembers(link);
  const isFed = alarmFed(link);
  // In the grid's frames it goes anyway.
  const refreshMs = onTheGrid.length > 0 && !isFed ? null : isFed ? REFRESH_ALARM_MS : REFRESH_MS;
  const sinceMs = c.m - link.advertSentM;
  if (isChanged) {
    link.advertSent = text;
    sendAdvert(link, c);
  } else if (link.repeatsOwed > 0 && sinceMs >= REPEAT_MS) {
    link.repeatsOwed -= 1;
    sendAdvert(link, c);
  } else if (refreshMs !== null && sinceMs >= refreshMs) {
    sendAdvert(link, c, { to: others(link).filter((id) => !onTheGrid.includes(id)), urgent: false });
  }
  const nextMs = link.repeatsOwed > 0 ? REPEAT_MS : refreshMs;
  return nextMs === null ? null : link.advertSentM + nextMs;
}

export function takeAdvert(link: AdvertLink, c: CrewStepContext, { sender, dev, seq, body }: HeardItem): void {
  const advert = parseAdvert(body);
  if (!advert) return;
  const tookFix = new Set(fixTakers(link, c));
  link.instRelay.observe(sender, advert, c.m, { dev, seq });
  tellQuiet(link);
  link.wantsChanged(
    c,
    fixTakers(link, c).some((id) => !tookFix.has(id)),
  );
  link.decideSoon();
}

export function readvertise(link: AdvertLink, member: string, quietMs: number): void {
  if (!crewOf(link) || quietMs <= (onGrid(link, member) ? QUIET_FRESH_MS : READVERT_QUIET_MS)) return;
  link.advertSent = "";
  link.decideSoon();
}

export function setDemand(link: AdvertLink, demand: CrewDemand): void {
  const before = link.demand;
  if (isSameDemand(before, demand)) return;
  link.demand = demand;
  tellQuiet(link);
  if (!crewOf(link)) return;
  link.decideSoon();
  if (demand.live === before.live) return;
  link.screenChanged();
  if (demand.live) link.askClockSoon();
}

const isSameDemand = (a: CrewDemand, b: CrewDemand): boolean =>
  a.live === b.live &&
  a.groups === b.groups &&
  a.standby === b.standby &&
  a.standbyFix === b.standbyFix &&
  a.fixFrom.join() === b.fixFrom.join();
