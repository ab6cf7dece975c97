// Somebody removed whose changed program kept the crew's keys: it listens and speaks on under them, in every member's name.
import { b64url, fromB64url, utf8 } from "../../src/bytes.ts";
import { stableStringify } from "../../src/canonicalText.ts";
import { recordOf } from "../../src/json.ts";
import { cell } from "../../src/watch/crew/document/cell.ts";
import type { CrewDoc, CrewMember } from "../../src/watch/crew/document/crewDoc.ts";
import type { DocPayload } from "../../src/watch/crew/document/crewRecord.ts";
import { activeMembers, wasRemoved } from "../../src/watch/crew/document/crewRoles.ts";
import { makeCrewDocUpdate } from "../../src/watch/crew/document/docUpdate.ts";
import { keyIn, nextKeyCell } from "../../src/watch/crew/document/epochCell.ts";
import type { Hlc } from "../../src/watch/crew/document/hlc.ts";
import type { Replica } from "../../src/watch/crew/document/replica.ts";
import type { Vault } from "../../src/watch/crew/identity/vault.ts";
import { sharedTag } from "../../src/watch/crew/sealing/deviceKeys.ts";
import { FrameChannel } from "../../src/watch/crew/sealing/frameChannel.ts";
import type { EpochKey } from "../../src/watch/crew/sealing/sealedFrame.ts";
import type { HeardItem } from "../../src/watch/crew/wire/crewItem.ts";
import { encodeItem } from "../../src/watch/crew/wire/wireItems.ts";
import { WireTables } from "../../src/watch/crew/wire/wireTables.ts";
import type { MadeCrewDevice, SentFrame } from "../made/madeCrewDevice.ts";
import type { SeededRandom } from "../made/seededRandom.ts";

/** In everything that it writes. */
const MARK = "guest";
const FRIEND = "feedfeedfeed";
const DAY_MS = 86_400_000;

export class RemovedGuest {
  private readonly vault: Vault;
  private readonly c: MadeCrewDevice["c"];
  private keys: readonly EpochKey[];
  private readonly heard: HeardItem[] = [];
  private readonly recorded: SentFrame[] = [];
  private readonly random: SeededRandom;
  private seq = 1_000_000;

  /** `device`: as it was when it was removed. */
  constructor({ vault, crew, c }: MadeCrewDevice, random: SeededRandom) {
    this.vault = vault;
    this.c = c;
    this.keys = crew.epochKeys(c.t);
    this.random = random;
  }

  /** Whether anything that it wrote is there. */
  static isIn = ({ crew }: MadeCrewDevice): boolean => JSON.stringify(crew.doc).includes(MARK);

  /** What he can open he keeps, and every key that is sealed to him. */
  hear([channel, sealed]: SentFrame): void {
    const taken = this.channelAs("").take(this.c, channel, sealed);
    if (taken) this.recorded.push([channel, sealed]);
    for (const item of taken && "items" in taken ? taken.items : []) {
      this.heard.push(item);
      const doc = recordOf(item.body).doc as CrewDoc | undefined;
      const given = doc && keyIn(doc, this.vault.selfId, this.vault.devicePriv);
      if (given) this.keys = [{ crewId: doc.crewId, ...given }, ...this.keys];
    }
  }

  hasKeyOf = ({ key }: Replica): boolean => this.keys.some((kept) => kept.key === key);

  /** As a member with an earlier key, who wants to hear the present one. */
  askAs({ id, vault }: MadeCrewDevice, member: MadeCrewDevice): void {
    this.say(member, id, { kind: "digest", d: "", key: vault.devicePub });
  }

  /** All documents that he opened, in every name that they might come from. */
  repeatTo(member: MadeCrewDevice, as: readonly MadeCrewDevice[]): void {
    for (const { kind, body } of this.heard) {
      if (kind === "doc") for (const { id } of as) this.say(member, id, body as DocPayload);
    }
  }

  /**
   * In the name of anybody who is or was of the crew. Only to members that know of the removal and have a later key: no other
   * can tell it from a member.
   */
  speakTo(member: MadeCrewDevice): void {
    const { random, vault } = this;
    const { doc } = member.crew;
    const others = Object.keys(doc.members).filter((id) => id !== member.id && id !== vault.selfId);
    const as = others[random.whole(0, others.length - 1)];
    if (as === undefined || !wasRemoved(doc, vault.selfId) || this.hasKeyOf(member.crew)) return;
    const repeated = random.chance(0.5) && this.recorded[random.whole(0, this.recorded.length - 1)];
    if (repeated) {
      member.hear(repeated);
      return;
    }
    const at: Hlc = { wall: member.c.t + random.pick([-60_000, 0, 5000, DAY_MS]), logical: 0, actor: as };
    if (random.chance(0.3)) {
      const update = makeCrewDocUpdate(as, 1000, at, { t: "member", id: as, label: MARK });
      this.say(member, as, { kind: "op", update });
      return;
    }
    const forged = this.forged(doc, at);
    const text = utf8(`doc|${stableStringify(forged)}`);
    const tag = sharedTag(vault.devicePriv, fromB64url(member.vault.devicePub), text);
    this.say(member, as, { kind: "state", doc: forged, ...(tag && { proof: b64url(tag) }) });
  }

  /** With a friend aboard, a key for him, and the guest's own device key for each member. */
  private forged(doc: CrewDoc, at: Hlc): CrewDoc {
    const key = cell(this.vault.devicePub, at);
    const friend: CrewMember = { id: FRIEND, joinedAt: at, name: cell(MARK, at), status: cell("active", at), key };
    const members = Object.values(doc.members).map((member) => ({ ...member, label: cell(MARK, at), key }));
    const told = { ...doc, members: Object.fromEntries([...members, friend].map((member) => [member.id, member])) };
    // All have one device key, so that one box is everybody's: to seal one takes milliseconds.
    const alone = { ...told, members: { [FRIEND]: friend } };
    const { n, keys } = nextKeyCell((count) => this.random.bytes(count), alone, 7).cell;
    const boxes = Object.fromEntries(activeMembers(told).map(({ id }) => [id, keys[FRIEND]]));
    const epoch = cell({ n, keys: boxes }, at);
    return { ...told, epoch, anchors: { [`${at.wall}:${MARK}`]: cell("raised", at) } };
  }

  private say(to: MadeCrewDevice, as: string, body: DocPayload): void {
    const item = encodeItem("doc", body, to.c.t);
    const out = item && this.channelAs(as).sealWire(to.c, to.c.t, [item]);
    if (out) to.hear([out.channel, out.sealed]);
  }

  private channelAs(selfId: string): FrameChannel {
    const takeSeq = () => {
      this.seq += 1;
      return this.seq;
    };
    const ledger = { selfId, dev: "0123456789abcdef", takeSeq, highWaters: {}, saveHighWaters: () => {} };
    const channel = new FrameChannel(ledger, new WireTables(this.c));
    channel.setEpochs(this.keys);
    return channel;
  }
}
