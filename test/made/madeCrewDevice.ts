// A device with real keys, record, document and frames. What it sends waits until a test hands it on.

import type { CrewStepContext } from "../../src/watch/context.ts";
import type { Replica } from "../../src/watch/crew/document/replica.ts";
import { Vault } from "../../src/watch/crew/identity/vault.ts";
import { frameFolder } from "../../src/watch/crew/link/frames/frameFolder.ts";
import { lifecycleFolder } from "../../src/watch/crew/link/lifecycle/lifecycleFolder.ts";
import type { Link } from "../../src/watch/crew/link/linkState.ts";
import { pressFolder } from "../../src/watch/crew/link/presses/pressFolder.ts";
import { writeFolder } from "../../src/watch/crew/link/writes/writeFolder.ts";
import { FrameChannel } from "../../src/watch/crew/sealing/frameChannel.ts";
import { WireTables } from "../../src/watch/crew/wire/wireTables.ts";
import { MadeStep, madeLink } from "./madeLink.ts";

export type SentFrame = readonly [channel: string, sealed: Uint8Array];

export class MadeCrewDevice {
  readonly c: MadeStep;
  readonly vault: Vault;
  readonly link: Link;
  readonly sent: SentFrame[] = [];
  /** What the server was told of ended crews and removed members. */
  readonly ended: string[] = [];
  /** What went to the history. */
  readonly fixes: unknown[] = [];
  /**
   * The monotonic time at which each member was last heard; a member without an entry was never
   * heard.
   */
  private readonly heardM = new Map<string, number>();

  /** Another `seed`, another device. */
  constructor(seed: number) {
    this.c = new MadeStep(seed + 1);
    this.vault = new Vault(this.c);
    // The vault is made before the link, because the link and its frame channel must share one set
    // of keys. The transport's put and post both end up in `sent`, in the order of the calls.
    const { link } = madeLink({
      ...{ vault: this.vault, channel: new FrameChannel(this.vault, new WireTables(this.c)) },
      transport: {
        put: (_: CrewStepContext, ...[channel, sealed]: SentFrame) => this.sent.push([channel, sealed]),
        post: (_: CrewStepContext, ...frame: SentFrame) => this.sent.push(frame),
        heard: (_: CrewStepContext, member: string) => this.heard(member),
        // Only reads the quiet time, unlike `heard` above, which also starts it again.
        link: (_: CrewStepContext, member: string) => ({ quietMs: this.quietMs(member) }),
        ...{ forget() {}, credit() {}, bridgeTick() {}, bridgeOffer() {} },
        server: { session: null },
      } as never,
      core: { trackAboardAt: () => null } as never,
      clock: { now: () => undefined, age: () => undefined } as never,
      camera: {} as never,
      hist: { addFix: (_: CrewStepContext, fix: unknown) => this.fixes.push(fix) } as never,
      ends: { ended: (_: CrewStepContext, tokens: readonly string[]) => this.ended.push(...tokens) } as never,
      instRelay: { forget() {}, clear() {} } as never,
    });
    // The folders are built around the link first, and their ops are then put onto that same
    // object. A copy would leave each folder holding a link without the ops of the others.
    const folders = [frameFolder(link), writeFolder(link), lifecycleFolder(link), pressFolder(link)];
    this.link = Object.assign(link, ...folders.map(({ ops }) => ops), { folders });
  }

  /**
   * Heard at 1,000 and now at 4,000 gives 3,000. For a member never heard it is infinite, so it
   * passes any limit for silence.
   */
  private quietMs = (member: string): number => this.c.m - (this.heardM.get(member) ?? Number.NEGATIVE_INFINITY);

  private heard(member: string): number {
    // Must be read before the new time is noted, or it would always be 0.
    const quietMs = this.quietMs(member);
    this.heardM.set(member, this.c.m);
    return quietMs;
  }

  get id(): string {
    return this.vault.selfId;
  }

  get crew(): Replica {
    // Throws outside a crew, so a test that forgot join stops here and not at some later undefined
    // value.
    if (!this.link.replica) throw new Error("in no crew");
    return this.link.replica;
  }

  /** Comes into the crew of another, as after a code. Answers whether that one let it in. */
  join(host: MadeCrewDevice): boolean {
    const joiner = { id: this.id, name: "", key: this.vault.devicePub, clock: this.link.deviceClock(this.c) };
    // The host decides first. On null or "refused" this device takes nothing and the answer is
    // false; otherwise the answer is that of takeCrew.
    const crew = host.link.crewFor(host.c, joiner, false);
    return crew !== null && crew !== "refused" && this.link.takeCrew(this.c, crew, host.id);
  }

  hear([channel, sealed]: SentFrame): void {
    // A frame for a channel that this device does not own is dropped without a word, so a test can
    // hand every sent frame to every device.
    if (this.link.channel.owns(channel)) this.link.received(this.c, channel, sealed, "lan", null);
  }

  /** Passes time, and does what is due for the document and the keys. */
  pass(ms: number): void {
    const { c, link } = this;
    // The clock moves first, because the steps below judge what is due by the new time. They run
    // once for the whole span, so a test that needs the moments between must pass time in smaller
    // pieces.
    c.pass(ms);
    link.partingStep(c);
    const { replica } = link;
    // When the document has dropped an earlier key, the channel gets the keys that remain; without
    // this the two would disagree on which epochs count. Outside a crew this is skipped, but the
    // other steps still run.
    if (replica?.dropPrevious(c)) link.channel.setEpochs(replica.epochKeys(c.t));
    link.digestStep(c);
    link.pressStep(c);
  }
}
