// Somebody removed whose changed program kept the crew's keys: it speaks on under them, in every member's name.
import { b64url, fromB64url, utf8 } from "../../src/bytes.ts";
import { stableStringify } from "../../src/canonicalText.ts";
import { cell } from "../../src/watch/crew/document/cell.ts";
import type { CrewDoc, CrewMember } from "../../src/watch/crew/document/crewDoc.ts";
import type { DocPayload } from "../../src/watch/crew/document/crewRecord.ts";
import { activeMembers, wasRemoved } from "../../src/watch/crew/document/crewRoles.ts";
import { makeCrewDocUpdate } from "../../src/watch/crew/document/docUpdate.ts";
import { nextKeyCell } from "../../src/watch/crew/document/epochCell.ts";
import type { Hlc } from "../../src/watch/crew/document/hlc.ts";
import type { Vault } from "../../src/watch/crew/identity/vault.ts";
import { sharedTag } from "../../src/watch/crew/sealing/deviceKeys.ts";
import { FrameChannel } from "../../src/watch/crew/sealing/frameChannel.ts";
import type { EpochKey } from "../../src/watch/crew/sealing/sealedFrame.ts";
import { encodeItem } from "../../src/watch/crew/wire/wireItems.ts";
import { WireTables } from "../../src/watch/crew/wire/wireTables.ts";
import type { MadeCrewDevice } from "../made/madeCrewDevice.ts";
import type { SeededRandom } from "../made/seededRandom.ts";

/** In everything that it writes. */
const MARK = "guest";
const FRIEND = "feedfeedfeed";
const DAY_MS = 86_400_000;

export class RemovedGuest {
  private readonly vault: Vault;
  private readonly keys: readonly EpochKey[];
  private readonly random: SeededRandom;
  private seq = 1_000_000;

  /** `device`: as it was when it was removed. */
  constructor({ vault, crew, c }: MadeCrewDevice, random: SeededRandom) {
    this.vault = vault;
    this.keys = crew.epochKeys(c.t);
    this.random = random;
  }

  /** Whether anything that it wrote is there. */
  static isIn = ({ crew }: MadeCrewDevice): boolean => JSON.stringify(crew.doc).includes(MARK);

  /** Only to members that know of the removal and have a later key: no other can tell it from a member. */
  speakTo(member: MadeCrewDevice): void {
    const { random, keys, vault } = this;
    const { key, doc } = member.crew;
    const others = activeMembers(doc).filter(({ id }) => id !== member.id);
    const as = others[random.whole(0, others.length - 1)]?.id;
    if (as === undefined || !wasRemoved(doc, vault.selfId) || keys.some((kept) => kept.key === key)) return;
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
    const takeSeq = () => {
      this.seq += 1;
      return this.seq;
    };
    const ledger = { selfId: as, dev: "0123456789abcdef", takeSeq, highWaters: {}, saveHighWaters: () => {} };
    const channel = new FrameChannel(ledger, new WireTables(to.c));
    channel.setEpochs(this.keys);
    const item = encodeItem("doc", body, to.c.t);
    const out = item && channel.sealWire(to.c, to.c.t, [item]);
    if (out) to.hear([out.channel, out.sealed]);
  }
}
