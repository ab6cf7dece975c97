// Brings one more device into the crew by a code that one shows and the other reads.
import { b64url, fromUtf8, parseB64url, utf8 } from "../../../bytes.ts";
import { type EcKeyPair, newEcKeyPair } from "../../../crypto.ts";
import { parseSentJson } from "../../../json.ts";
import { earliest } from "../../../numbers.ts";
import type { CrewStepContext } from "../../context.ts";
import type { PairingEnd, PairingView } from "../crewView.ts";
import { type CrewHandoff, parseCrewHandoff } from "../document/crewRecord.ts";
import { smallDoc } from "../document/docParts.ts";
import type { Hlc } from "../document/hlc.ts";
import { randomId } from "../randomId.ts";
import { keyHash, sharedTag } from "../sealing/deviceKeys.ts";
import { BOX_USES } from "../sealing/labels.ts";
import { openBox, type SealedBox, sealBox } from "../sealing/sealedBox.ts";
import { fitsEveryPath } from "../transport/lanLine.ts";
import type { TopicKey } from "../transport/routes.ts";
import { type CrewInvite, decodeCrewInvite, encodeCrewInvite } from "./inviteCode.ts";
import { type PairingBody, PairingChannel, type PairingEnvelope } from "./pairingChannel.ts";

/** How long an invite code is good, and how long a joiner tries. */
export const INVITE_TTL_MS = 300_000;
const JOIN_EVERY_MS = 5_000;
/** The clocks of two devices differ: only a code that ended longer ago looks expired. */
const EXPIRY_GRACE_MS = 60_000;
/** How often a device says that it joined, and how long the channel stays open for that. */
const JOINED_AFTER_MS = [0, 1_000, 3_000];
const LINGER_MS = 4_000;
const SECRET_BYTES = 16;
const SID_BYTES = 12;

/** What the pairing asks of the crew link. */
export interface PairingHost {
  readonly selfId: string;
  /** The person's name. */
  readonly selfName: string;
  readonly devicePub: string;
  /** Later than all that this device wrote or heard in any crew. */
  deviceClock(c: CrewStepContext): Hlc;
  /**
   * The crew for a joiner, who is written into it. "refused": the crew has that member as another device, and the user
   * has not let this one take its place. Null: there is no crew to hand over.
   */
  crewFor(c: CrewStepContext, joiner: Joiner, replace: boolean): CrewHandoff | "refused" | null;
  /** Answers whether the crew was taken over. */
  takeCrew(c: CrewStepContext, crew: CrewHandoff, inviter: string): boolean;
  /** Sends on every way. */
  post(c: CrewStepContext, channel: string, message: object): void;
}

export interface Joiner {
  readonly id: string;
  readonly name: string;
  /** The device's public key, base64url. */
  readonly key: string;
  /** Its invitation is dated later, or a goodbye that the inviter missed would end it. */
  readonly clock?: Hlc | undefined;
}

/** A code on show. */
interface Invite {
  readonly code: string;
  /** Of this invite alone: the code has its hash, so that only this device can answer. */
  readonly key: EcKeyPair;
  readonly channel: PairingChannel;
  readonly expiresM: number;
  /** Who was handed the crew. Its joins that crossed the answer get the same again. */
  joiner: { readonly id: string; readonly epk: string; readonly box: SealedBox } | null;
}

/** A join under way. */
interface Joining {
  readonly invite: CrewInvite;
  readonly key: EcKeyPair;
  readonly devicePub: string;
  readonly channel: PairingChannel;
  /** Of every join sent: only what answers one of them counts. */
  readonly sids: Set<string>;
  readonly expiresM: number;
  nextJoinM: number;
  isAnswered: boolean;
}

/** The channel of a join that succeeded. */
interface Lingering {
  readonly channel: PairingChannel;
  readonly untilM: number;
  /** When this device says that it joined. */
  sayAtM: readonly number[];
}

type Answer<K extends PairingBody["k"]> = Extract<PairingEnvelope, { readonly k: K }>;

/** Nothing of it is stored: a restart forgets the code on show and the join under way. */
export class Pairing {
  private readonly host: PairingHost;
  private invite: Invite | null = null;
  private joining: Joining | null = null;
  private lingering: readonly Lingering[] = [];
  private attempt = 0;
  private refused: string | null = null;
  /** Members that may come back as other devices. */
  private readonly replaced = new Set<string>();
  private end: PairingEnd | null = null;
  private joinedWith: string | null = null;
  private withName: string | null = null;
  private looksExpired = false;

  constructor(host: PairingHost) {
    this.host = host;
  }

  get view(): PairingView {
    const { attempt, invite, joining, joinedWith, withName, end, refused, looksExpired } = this;
    return {
      attempt,
      phase: joining ? "joining" : invite ? "inviting" : "idle",
      code: invite?.code ?? null,
      with: joining?.invite.inviter ?? invite?.joiner?.id ?? joinedWith,
      withName,
      joined: joinedWith,
      end,
      refused,
      looksExpired: joining !== null && looksExpired,
      answered: joining?.isAnswered ?? false,
    };
  }

  /** To be open on every way. */
  get channels(): readonly TopicKey[] {
    return [this.invite, this.joining, ...this.lingering].flatMap((one) => one?.channel.topic ?? []);
  }

  createInvite(c: CrewStepContext): void {
    this.begin();
    const secret = b64url(c.rand(SECRET_BYTES));
    const key = newEcKeyPair((count) => c.rand(count));
    const { selfId, selfName } = this.host;
    const hostKey = b64url(keyHash(key.pub));
    const code = encodeCrewInvite({
      ...{ inviter: selfId, secret, hostKey, expires: c.t + INVITE_TTL_MS, name: selfName },
    });
    const channel = new PairingChannel(secret);
    this.invite = { code, key, channel, expiresM: c.m + INVITE_TTL_MS, joiner: null };
    this.end = null;
    this.joinedWith = null;
    this.withName = null;
  }

  /** Goes on for as long as an invite is good, whatever the code says of its end: the two clocks may differ. */
  join(c: CrewStepContext, code: string): void {
    this.begin();
    const invite = readInvite(code);
    if (!invite || invite.inviter === this.host.selfId) {
      this.end = invite ? "own-invite" : "failed";
      return;
    }
    this.joining = {
      invite,
      key: newEcKeyPair((count) => c.rand(count)),
      devicePub: this.host.devicePub,
      channel: new PairingChannel(invite.secret),
      sids: new Set(),
      expiresM: c.m + INVITE_TTL_MS,
      nextJoinM: c.m,
      isAnswered: false,
    };
    this.end = null;
    this.joinedWith = null;
    this.withName = invite.name;
    this.looksExpired = c.t > invite.expires + EXPIRY_GRACE_MS;
    this.tick(c);
  }

  /** The member that was refused may come as another device. */
  replaceRefused(id: string): void {
    if (id !== this.refused) return;
    this.replaced.add(id);
    this.refused = null;
  }

  cancel(): void {
    this.invite = null;
    this.joining = null;
    this.refused = null;
    this.replaced.clear();
  }

  /** A way came up: a join under way asks again now. */
  ready(c: CrewStepContext): void {
    if (!this.joining) return;
    this.joining.nextJoinM = c.m;
    this.tick(c);
  }

  /** Answers whether the message was of a pairing. */
  receive(c: CrewStepContext, channel: string, message: unknown): boolean {
    const { invite, joining } = this;
    const pairing = [invite, joining, ...this.lingering].find((one) => one?.channel.topic.channel === channel);
    const envelope = pairing?.channel.open(message, this.host.selfId);
    if (!envelope) return false;
    if (pairing === invite) this.inviterHears(c, invite as Invite, envelope);
    else if (pairing === joining) this.joinerHears(c, joining as Joining, envelope);
    return true;
  }

  tick(c: CrewStepContext): void {
    const { invite, joining } = this;
    if (invite && c.m >= invite.expiresM) {
      this.invite = null;
      // Who was handed the crew and never said that it joined has most likely done so.
      if (this.joinedWith === null && invite.joiner) this.joinedWith = invite.joiner.id;
      else if (this.joinedWith === null) this.end = "expired";
    }
    if (joining && c.m >= joining.expiresM) this.endJoin("failed");
    else if (joining && c.m >= joining.nextJoinM) this.askToJoin(c, joining);
    for (const linger of this.lingering) {
      const due = linger.sayAtM.filter((atM) => atM <= c.m);
      linger.sayAtM = linger.sayAtM.slice(due.length);
      for (const _ of due) this.post(c, linger.channel, randomId(c, SID_BYTES), { k: "joined" });
    }
    this.lingering = this.lingering.filter(({ untilM }) => c.m < untilM);
  }

  due(): number | null {
    const { invite, joining, lingering } = this;
    const lingers = lingering.flatMap(({ untilM, sayAtM }) => [untilM, ...sayAtM]);
    return earliest(invite?.expiresM, joining?.expiresM, joining?.nextJoinM, ...lingers) ?? null;
  }

  /** One pairing at a time. */
  private begin(): void {
    this.attempt += 1;
    this.cancel();
  }

  private post(c: CrewStepContext, channel: PairingChannel, sid: string, body: PairingBody): void {
    this.host.post(c, channel.topic.channel, channel.seal(c, this.envelope(c, sid, body)));
  }

  private envelope = (c: CrewStepContext, sid: string, body: PairingBody): PairingEnvelope => ({
    ...body,
    ...{ sid, from: this.host.selfId, ts: c.t },
  });

  // ---- the inviter's side

  private inviterHears(c: CrewStepContext, invite: Invite, envelope: PairingEnvelope): void {
    const { joiner } = invite;
    if (envelope.k === "joined" && envelope.from === joiner?.id) this.joinedWith ??= joiner.id;
    if (envelope.k !== "join") return;
    if (!joiner) this.handOver(c, invite, envelope);
    else if (envelope.from === joiner.id && envelope.epk === joiner.epk) {
      this.post(c, invite.channel, envelope.sid, { k: "crew", box: joiner.box });
    } else this.turnDown(c, invite, envelope, "used");
  }

  private handOver(c: CrewStepContext, invite: Invite, join: Answer<"join">): void {
    const { from: id, epk, dpk, name, clock, sid } = join;
    const crew = this.host.crewFor(c, { id, name, key: dpk, clock }, this.replaced.has(id));
    if (crew === "refused") {
      this.refused = id;
      this.turnDown(c, invite, join, "refused");
      return;
    }
    const box = crew && this.boxOf(c, invite, crew, join);
    if (!box) return;
    invite.joiner = { id, epk, box };
    this.withName = name;
    this.refused = null;
    this.post(c, invite.channel, sid, { k: "crew", box });
  }

  /** The whole crew if that fits one line of the local network; else what the joiner cannot do without. */
  private boxOf(c: CrewStepContext, invite: Invite, crew: CrewHandoff, join: Answer<"join">): SealedBox | null {
    const small = (rich: boolean) => smallDoc(crew.doc, this.host.selfId, join.from, rich);
    let box: SealedBox | null = null;
    for (const docOf of [() => crew.doc, () => small(true), () => small(false)]) {
      const text = JSON.stringify({ ...crew, doc: docOf() });
      box = sealBox((count) => c.rand(count), join.epk, utf8(text), BOX_USES.handOver, invite.key);
      const message = box && invite.channel.seal(c, this.envelope(c, join.sid, { k: "crew", box }));
      if (!message || fitsEveryPath(utf8(JSON.stringify(message)))) break;
    }
    return box;
  }

  /** Nobody else who has the code can say this: the tag takes the invite's private key, and is good for this join only. */
  private turnDown(c: CrewStepContext, { key, channel }: Invite, join: Answer<"join">, k: "used" | "refused"): void {
    const epk = parseB64url(join.epk);
    const mac = epk && sharedTag(key.priv, epk, answerBytes(k, join.sid));
    if (mac) this.post(c, channel, join.sid, { k, pk: b64url(key.pub), mac: b64url(mac) });
  }

  // ---- the joiner's side

  private askToJoin(c: CrewStepContext, joining: Joining): void {
    joining.nextJoinM = c.m + JOIN_EVERY_MS;
    const sid = randomId(c, SID_BYTES);
    joining.sids.add(sid);
    const { key, devicePub: dpk, channel } = joining;
    const { selfName: name } = this.host;
    this.post(c, channel, sid, { k: "join", epk: b64url(key.pub), dpk, name, clock: this.host.deviceClock(c) });
  }

  private joinerHears(c: CrewStepContext, joining: Joining, envelope: PairingEnvelope): void {
    const { invite, sids, key } = joining;
    if (envelope.from !== invite.inviter || !sids.has(envelope.sid)) return;
    if (envelope.k === "crew") {
      const { box } = envelope;
      const text = isHostKey(invite, box.p) ? openBox(key.priv, box, BOX_USES.handOver) : null;
      const crew = text && parseCrewHandoff(parseSentJson(fromUtf8(text)));
      if (!crew) return;
      joining.isAnswered = true;
      if (this.host.takeCrew(c, crew, invite.inviter)) this.joined(c, joining);
      else this.endJoin("failed");
    } else if (envelope.k === "used" || envelope.k === "refused") {
      const { k, pk, mac, sid } = envelope;
      const pub = isHostKey(invite, pk) ? parseB64url(pk) : undefined;
      const tag = pub && sharedTag(key.priv, pub, answerBytes(k, sid));
      if (tag && b64url(tag) === mac) this.endJoin(k);
    }
  }

  private joined(c: CrewStepContext, joining: Joining): void {
    // Taking the crew may have ended it.
    if (this.joining !== joining) return;
    this.joining = null;
    this.joinedWith = joining.invite.inviter;
    const sayAtM = JOINED_AFTER_MS.map((ms) => c.m + ms);
    this.lingering = [...this.lingering, { channel: joining.channel, untilM: c.m + LINGER_MS, sayAtM }];
    this.tick(c);
  }

  private endJoin(end: PairingEnd): void {
    this.joining = null;
    this.end = end;
  }
}

function readInvite(code: string): CrewInvite | null {
  try {
    return decodeCrewInvite(code);
  } catch {
    return null;
  }
}

/** Whether the key is the one whose hash the code carries. */
function isHostKey({ hostKey }: CrewInvite, pk: string): boolean {
  const pub = parseB64url(pk);
  return pub !== undefined && b64url(keyHash(pub)) === hostKey;
}

const answerBytes = (k: string, sid: string): Uint8Array => utf8(`${k}|${sid}`);
