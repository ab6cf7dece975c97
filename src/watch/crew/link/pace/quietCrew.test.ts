// Crews of dark screens that speak with each other: how often a sleeping phone is woken.
import { expect, test } from "vitest";
import { madeCrewDoc } from "../../../../../test/made/madeCrewDoc.ts";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import { SeededRandom } from "../../../../../test/made/seededRandom.ts";
import { SPEAKS_WANTS } from "../../../../crew/relayGroups.ts";
import { earliest } from "../../../../numbers.ts";
import { ObservationClock } from "../../../../time/observationClock.ts";
import type { Replica } from "../../document/replica.ts";
import type { Vault } from "../../identity/vault.ts";
import { NO_DEMAND } from "../../instruments/crewDemand.ts";
import type { InstrumentRelay } from "../../instruments/instrumentRelay.ts";
import type { RelayAdvert } from "../../instruments/relayAdvert.ts";
import { newCrewKey } from "../../sealing/crewKeys.ts";
import { FrameChannel } from "../../sealing/frameChannel.ts";
import type { Transport } from "../../transport/transport.ts";
import { WireTables } from "../../wire/wireTables.ts";
import { frameFolder } from "../frames/frameFolder.ts";
import { paceFolder } from "./paceFolder.ts";

const START = 1_750_000_000_000;
/**
 * One key for all devices, so that each can open what the others seal.
 */
const KEY = newCrewKey(new MadeStep().rand);

interface Sent {
  readonly from: string;
  readonly channel: string;
  readonly sealed: Uint8Array;
  readonly to: readonly string[] | undefined;
}

/** All that a device wants of dark screens with no alarm: to be told of adverts, and to tell its own. */
class Device {
  readonly c = new MadeStep();
  /** When it did anything. */
  readonly wakes: number[] = [];
  readonly id: string;
  private readonly link;
  private readonly folders;
  /**
   * When to advertise next: 0 makes the first step do it, null means that nothing is planned.
   */
  private advertM: number | null = 0;

  constructor(id: string, ids: readonly [string, ...string[]], put: (sent: Sent) => void) {
    this.id = id;
    const adverts = new Map<string, RelayAdvert>();
    const heardM = new Map<string, number>();
    // A member counts as dark once its advert says just that. Until one arrives it is taken for a
    // lit screen that wants the GPS too.
    const isDark = (member: string) => adverts.get(member)?.need === SPEAKS_WANTS;
    const relay: Partial<InstrumentRelay> = {
      observe: (member, advert) => adverts.set(member, advert),
      speaks: isDark,
      screenOff: isDark,
      quiet: isDark,
      fedBy: () => false,
      wantsOf: (member) => ({ live: !isDark(member), groups: 0, fix: !isDark(member) }),
    };
    const quietMs = (member: string) => this.c.m - (heardM.get(member) ?? Number.NEGATIVE_INFINITY);
    const transport: Partial<Transport> = {
      put: (_, channel, sealed, { to }) => put({ from: id, channel, sealed, to }),
      link: (_, member) => ({ path: "lan", quietMs: heardM.has(member) ? quietMs(member) : null, live: true }),
      heard: (_, member) => {
        // Read before the new time is noted: the caller gets the silence that this frame ended,
        // infinite for a first one.
        const before = quietMs(member);
        heardM.set(member, this.c.m);
        return before;
      },
      ...{ setQuiet: () => {}, bridgeTick: () => {}, bridgeOffer: () => {} },
    };
    let seq = 0;
    const takeSeq = () => {
      seq += 1;
      return seq;
    };
    const vault = { selfId: id, dev: `${id}0000`, takeSeq, highWaters: {}, saveHighWaters: () => {} };
    const channel = new FrameChannel(vault, new WireTables(this.c));
    channel.setEpochs([{ crewId: "c1", epoch: 1, key: KEY }]);
    const made = madeLink({
      vault: vault as object as Vault,
      replica: { crewId: "c1", doc: madeCrewDoc(...ids) } as Replica,
      transport: transport as Transport,
      instRelay: relay as InstrumentRelay,
      demand: { ...NO_DEMAND, live: false },
      clock: new ObservationClock(),
      channel,
      gridFix: () => null,
      decideSoon: () => {
        // Nothing is decided here at once; the step or the next wake finds the time reached.
        this.advertM = this.c.m;
      },
    }).link;
    this.folders = [frameFolder(made), paceFolder(made)];
    this.link = Object.assign(made, ...this.folders.map(({ ops }) => ops)) as typeof made;
    // All devices count `m` from the same start and get the same GPS time for it, so their grids
    // fall together.
    this.link.clock.discipline(START, 0, 50);
  }

  step(m: number, sent?: Sent): void {
    const { c, link } = this;
    c.pass(m - c.m);
    this.wakes.push(m);
    link.steps += 1;
    link.lastM = m;
    link.alignGrid(c);
    // Comes before the advert below: an advert from another calls `decideSoon`, which sets
    // `advertM` to this very moment. `due` leaves out times that are not after `lastM`, so a later
    // place would lose it until the next wake.
    if (sent) {
      link.received(c, sent.channel, sent.sealed, "lan", null);
    }
    if (this.advertM !== null && this.advertM <= m) {
      const need = SPEAKS_WANTS;
      this.advertM = link.advertise(c, { have: 0, need, reach: 0, use: new Map() });
    }
    link.clockStep(c);
    link.gridStep(c);
    link.beat(c);
    link.flushDue(c);
  }

  due(): number {
    const { lastM } = this.link;
    const all = [...this.folders.flatMap((folder) => folder.due?.() ?? []), this.advertM];
    // Only later times count. One that is already past would keep the loop below at the same
    // moment for ever.
    return earliest(...all.filter((m) => m !== null && m > lastM)) ?? Number.POSITIVE_INFINITY;
  }
}

test.each([2, 8])("with %i devices a sleeping phone wakes once in 25 seconds", (count) => {
  // Seeded by the number of devices, so that each run has the same delays.
  const random = new SeededRandom(count);
  const ids = Array.from({ length: count }, (_, i) => `${10 + i}`.repeat(6)) as [string, ...string[]];
  const mail: { readonly m: number; readonly to: Device; readonly sent: Sent }[] = [];
  let now = 0;
  // The callback uses `devices`, which is set once all are built, so a device must not send from
  // its constructor.
  const devices: readonly Device[] = ids.map(
    (id) =>
      new Device(id, ids, (sent) => {
        for (const to of devices) {
          // A sending without receivers goes to the whole crew, but never back to its sender.
          if (to.id === sent.from || !(sent.to ?? ids).includes(to.id)) continue;
          mail.push({ m: now + random.whole(5, 200), to, sent });
        }
      }),
  );
  // Their screens all went dark within a second, a minute before it counts.
  for (const device of devices) device.step(random.whole(0, 1000));
  while (now < 310_000) {
    mail.sort((a, b) => a.m - b.m);
    const dueMs = devices.map((device) => device.due());
    // Time jumps to the next event, a frame that arrives or a device that is due. One device is
    // stepped per round, and frames go first when both fall together.
    now = Math.min(mail[0]?.m ?? Number.POSITIVE_INFINITY, ...dueMs);
    if (mail[0]?.m === now) {
      const { to, sent } = mail.shift() as (typeof mail)[0];
      to.step(now, sent);
    } else devices[dueMs.indexOf(now)]?.step(now);
  }
  for (const { wakes } of devices) {
    // 60 000 to 310 000 is 250 000 ms, ten periods of 25 000.
    const counted = wakes.filter((m) => m > 60_000 && m <= 310_000);
    // A wake within two seconds of the one before belongs to the same waking: a tick at 0 with
    // frames at 40 and 190 ms after it counts once. The first is compared with 0 and so always
    // counts.
    const apart = counted.filter((m, i) => m - (counted[i - 1] ?? 0) > 2000);
    expect(apart).toHaveLength(10);
  }
});
