// Gets GPS time from members that know it, and tells it to those that ask.
import { asText, recordOf } from "../../../../json.ts";
import { isFiniteNumber } from "../../../../numbers.ts";
import type { CrewStepContext } from "../../../context.ts";
import { randomId } from "../../randomId.ts";
import type { HeardItem } from "../../wire/crewItem.ts";
import { type Link, others, type SendHow } from "../linkState.ts";

const ASK_EVERY_MS = 10_000;
const ASKED_KEPT_MS = 30_000;
const ID_BYTES = 6;

export interface ClockFields {
  /** What was asked, and when. */
  readonly clockAsked: Map<string, number>;
  clockAskedM: number;
  askAllNow: boolean;
}

export const newClockFields = (): ClockFields => ({
  clockAsked: new Map(),
  clockAskedM: Number.NEGATIVE_INFINITY,
  askAllNow: false,
});

type ClockLink = Pick<Link, "clock" | "replica" | "vault" | "othersMemo" | "onGrid" | "send"> & ClockFields;

export function clockStep(link: ClockLink, c: CrewStepContext): void {
  forgetBeforeSleep(link);
  const asksAgain = c.m - link.clockAskedM >= ASK_EVERY_MS;
  const to = link.askAllNow ? others(link) : asksAgain ? clockMembers(link) : [];
  if (to.length === 0) return;
  link.askAllNow = false;
  askClock(link, c, { to });
}

/** Those that keep to the grid are asked in its frame. */
const clockMembers = (link: ClockLink): readonly string[] => others(link).filter((member) => !link.onGrid(member));

export const clockDue = (link: ClockLink): number | null =>
  clockMembers(link).length > 0 ? link.clockAskedM + ASK_EVERY_MS : null;

export function askClock(link: ClockLink, c: CrewStepContext, how?: SendHow): void {
  for (const [id, askedM] of link.clockAsked) if (c.m - askedM > ASKED_KEPT_MS) link.clockAsked.delete(id);
  const id = randomId(c, ID_BYTES);
  link.clockAsked.set(id, c.m);
  link.clockAskedM = c.m;
  link.send(c, "clock-query", { id }, how);
}

export function answerClock(link: ClockLink, c: CrewStepContext, { sender, body }: HeardItem): void {
  const now = link.clock.now(c.m);
  const id = asText(recordOf(body).id);
  if (!now || id === null) return;
  const { gpsTime, uncertaintyMs } = now;
  link.send(c, "clock-reply", { id, gpsTime, uncertaintyMs }, { only: sender });
}

/** Half the way there and back is taken off, and the other half is the error. Each member's answer counts. */
export function takeClock(link: ClockLink, c: CrewStepContext, { body }: HeardItem): void {
  forgetBeforeSleep(link);
  const { id, gpsTime, uncertaintyMs } = recordOf(body);
  const askedM = link.clockAsked.get(String(id));
  if (askedM === undefined || c.m < askedM || !isFiniteNumber(gpsTime)) return;
  if (!isFiniteNumber(uncertaintyMs) || uncertaintyMs < 0) return;
  const halfMs = (c.m - askedM) / 2;
  link.clock.discipline(gpsTime + halfMs, c.m, uncertaintyMs + halfMs);
}

/** The monotonic clock may have stood still since the question: nobody knows how long its answer took. */
function forgetBeforeSleep({ clock, clockAsked }: ClockLink): void {
  if (clock.apartMs !== 0) clockAsked.clear();
}
