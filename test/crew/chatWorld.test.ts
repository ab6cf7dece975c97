// Made crews write through lost, late and doubled frames, refused writes, kills and wrong clocks. After a calm hour every
// line that was taken is on every device once. A failing seed replays exactly.
import { expect, test } from "vitest";
import { isRecord, listOf } from "../../src/json.ts";
import type { ChatItem } from "../../src/watch/chat/chatItem.ts";
import { crewThread, directThread, isUuid, peersOf } from "../../src/watch/chat/chatThreads.ts";
import { ChatStore } from "../../src/watch/chat/store/chatStore.ts";
import { account, MadeChatCrew, type MadeChatDevice, VESSEL } from "../made/madeChat.ts";
import { SeededRandom } from "../made/seededRandom.ts";

const SEEDS = 12;
const ROUNDS = 120;
const HOUR_MS = 3_600_000;

const CREW = crewThread(VESSEL);
const DIRECT = directThread(account("a"), account("b"));

/** What goes between devices may be lost, come twice, or come later. */
class RoughCrew extends MadeChatCrew {
  readonly random: SeededRandom;
  isCalm = false;
  /** Messages that a device said it has, and would not have after a kill. */
  readonly unkept: string[] = [];
  private readonly late: (() => void)[] = [];

  constructor(seed: number) {
    super();
    this.random = new SeededRandom(seed);
  }

  override device(id: string, of: string): MadeChatDevice {
    const device = super.device(id, of);
    const { kvPut } = device.c;
    // Of what one step writes, some is taken and some is not.
    device.c.kvPut = (...row) => (this.isCalm || this.random.next() > 0.05) && kvPut(...row);
    return device;
  }

  override carry(from: MadeChatDevice, items: readonly ChatItem[], to?: string): void {
    for (const { kind, body } of items) {
      if (kind !== "chat-ack" || !isRecord(body)) continue;
      const { ids } = ChatStore.load(from.c);
      // The others are those of read marks.
      this.unkept.push(...listOf(body.ids).filter((id): id is string => isUuid(id) && !ids.has(id)));
    }
    const send = () => super.carry(from, items, to);
    const luck = this.isCalm ? 1 : this.random.next();
    if (luck < 0.2) return;
    if (luck < 0.3) this.late.push(send);
    else send();
    if (luck > 0.3 && luck < 0.4) send();
  }

  deliverLate(): void {
    for (const send of this.late.splice(0)) send();
  }
}

/** One rough time, and the calm hour after it. */
function live(seed: number) {
  const crew = new RoughCrew(seed);
  const { random } = crew;
  const may = (chance: number) => random.next() < chance;
  const devices = [
    crew.device("ada", "a"),
    crew.device("ben", "b"),
    crew.device("cy", "c"),
    crew.device("tablet", "b"),
  ];
  const taken: { readonly thread: string; readonly body: string }[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const device of devices) {
      device.isHeard = may(0.8);
      device.c.storing = may(0.9);
      if (may(0.02)) device.c.t += (random.next() - 0.5) * 48 * HOUR_MS;
      if (may(0.05)) device.restart();
      if (!may(0.2)) continue;
      const thread = peersOf(DIRECT)?.includes(device.account) && may(0.3) ? DIRECT : CREW;
      const body = `${device.id} ${round}`;
      const refused = device.view.refusedSend?.n ?? 0;
      device.command("send", { thread, body });
      if ((device.view.refusedSend?.n ?? 0) === refused) taken.push({ thread, body });
    }
    crew.deliverLate();
    crew.pass(300, 100);
  }
  crew.isCalm = true;
  for (const device of devices) {
    device.isHeard = true;
    device.c.storing = true;
  }
  crew.deliverLate();
  crew.pass(60_000, 250);
  crew.pass(HOUR_MS, 30_000);
  return { crew, devices, taken };
}

/** A page may be given a line again when its core was killed before it kept that the page has it. */
const linesOf = (device: MadeChatDevice) => {
  const byId = new Map(device.page.map(({ id, thread, body }) => [id, `${thread} ${body}`]));
  return [...byId.values()].sort();
};

test("every line that was taken is on every device of its people once, and acknowledged only when it is kept", {
  timeout: 300_000,
}, () => {
  for (let seed = 1; seed <= SEEDS; seed += 1) {
    const { crew, devices, taken } = live(seed);
    expect(crew.unkept, `seed ${seed}`).toEqual([]);
    for (const device of devices) {
      const own = taken.filter(({ thread }) => thread === CREW || peersOf(thread)?.includes(device.account));
      expect(linesOf(device), `seed ${seed}, ${device.id}`).toEqual(
        own.map(({ thread, body }) => `${thread} ${body}`).sort(),
      );
      expect(device.view.unsent, `seed ${seed}, ${device.id}`).toBe(0);
      const given = device.page.length;
      device.restart();
      device.step();
      expect(device.page.length - given, `seed ${seed}, ${device.id}: given again`).toBe(0);
    }
  }
});
