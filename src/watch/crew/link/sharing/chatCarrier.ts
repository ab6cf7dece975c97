// Carries chat's items between the crew's devices, and tells chat who is in the crew. It reads none of them.
import { fromUtf8, utf8 } from "../../../../bytes.ts";
import { personName } from "../../../../deviceNames.ts";
import { isRecord, parseSentJson, recordOf } from "../../../../json.ts";
import { keepRecent } from "../../../../keepRecent.ts";
import type { ChatFacts } from "../../../chat/chatFacts.ts";
import { CHAT_KINDS, type ChatItem } from "../../../chat/chatItem.ts";
import type { CrewStepContext } from "../../../context.ts";
import { sessionAccount } from "../../account/session.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import { aboardSince } from "../../document/crewPeople.ts";
import { activeMembers, crewVessel, memberOf } from "../../document/crewRoles.ts";
import { BOX_USES } from "../../sealing/labels.ts";
import { isSealedBox, openBox, type SealedBox, sealBox } from "../../sealing/sealedBox.ts";
import { FRAME_FULL_BYTES, type HeardItem, WIRE_MAX_ITEMS } from "../../wire/crewItem.ts";
import { encodeItem } from "../../wire/wireItems.ts";
import type { WireBits } from "../../wire/wireType.ts";
import { crewOf, type Link } from "../linkState.ts";

/** Boxes of direct messages: the same one goes again until it is acknowledged. */
const BOXES_KEPT = 256;

export interface ChatFields {
  /** By message, member and key. */
  readonly messageBoxes: Map<string, SealedBox>;
  /** The members as they were last told, and of which record. */
  told: { readonly doc: CrewDoc | null } & Pick<ChatFacts, "members" | "since">;
}

/**
 * Its null document equals the null of no crew, so `toldOf` goes on answering this one object
 * until there is a crew.
 */
const NOBODY: ChatFields["told"] = { doc: null, members: [], since: 0 };

export const newChatFields = (): ChatFields => ({ messageBoxes: new Map(), told: NOBODY });

type ChatLink = Link & ChatFields;

export function chatFacts(link: ChatLink, c: CrewStepContext): ChatFacts {
  const { transport } = link;
  // Also null while the link is leaving, and chat is then told of no members and no vessel.
  const doc = crewOf(link)?.doc ?? null;
  const vessel = doc && crewVessel(doc)?.edit;
  const { members, since } = toldOf(link, c, doc);
  return {
    ...transport.server,
    account: sessionAccount(transport.server.session),
    vessel: vessel ? { id: vessel.id, name: vessel.name } : null,
    ...{ members, since },
  };
}

/** Asked for in every step: a record is read once, and only who is heard changes by itself. */
function toldOf(link: ChatLink, c: CrewStepContext, doc: CrewDoc | null): ChatFields["told"] {
  const isHeard = (id: string) => link.transport.heardNow(c, id);
  const { told } = link;
  // Compared by identity: a changed record must come as a new object, or the members told here
  // would stay as they were.
  if (told.doc !== doc) link.told = doc ? readMembers(link, doc, isHeard) : NOBODY;
  else if (told.members.some(({ id, heard }) => heard !== isHeard(id))) {
    // Makes new objects and leaves those already told alone. When nobody's state changed, the same
    // list is answered again.
    link.told = { ...told, members: told.members.map((member) => ({ ...member, heard: isHeard(member.id) })) };
  }
  return link.told;
}

function readMembers({ vault }: Link, doc: CrewDoc, isHeard: (id: string) => boolean): ChatFields["told"] {
  const since = aboardSince(doc);
  const own = memberOf(doc, vault.selfId);
  // Zero when the document does not list this device, which leaves the others' own times as they
  // are.
  const ownSince = own ? since(own) : 0;
  const others = activeMembers(doc).filter(({ id }) => id !== vault.selfId);
  // `since` is the later of two times: with a member aboard since 10 and this device since 30, it
  // is 30.
  const members = others.map((member) => {
    // An empty account becomes null, like a missing one.
    const account = member.account?.v || null;
    return {
      id: member.id,
      name: personName(member.name.v),
      account,
      chat: member.caps?.v.includes("chat") === true,
      key: member.key !== undefined,
      heard: isHeard(member.id),
      since: Math.max(since(member), ownSince),
    };
  });
  return { doc, members, since: ownSince };
}

/** In as few frames as they fit. To one member alone nobody else can read them. */
export function sendItems(link: ChatLink, c: CrewStepContext, items: readonly ChatItem[], to?: string): void {
  // One whole-millisecond stamp for the entire call, because the items are encoded against the
  // same stamp that their frame is sealed with.
  const stamp = Math.round(c.t);
  let frame: WireBits[] = [];
  let bytes = 0;
  // Sends nothing for an empty frame, so the closing call is harmless when no item was left.
  const flush = () => {
    if (frame.length > 0) link.sealOut(c, stamp, frame, to === undefined ? {} : { only: to });
    frame = [];
    bytes = 0;
  };
  // Outside a crew the loop has no items, and nothing is sent.
  for (const item of crewOf(link) ? items : []) {
    const encoded = encodedItem(link, c, stamp, item, to);
    // An item that cannot be encoded is skipped without holding up the rest.
    if (!encoded) continue;
    // Looked at before the item is added. With 300 tiny items the frame is sent at 255 and the
    // other 45 go in the next. An item that is larger than the limit by itself still goes, alone
    // in its frame.
    if (bytes + encoded.bytes.length > FRAME_FULL_BYTES || frame.length >= WIRE_MAX_ITEMS) flush();
    frame.push(encoded);
    bytes += encoded.bytes.length;
  }
  flush();
}

function encodedItem(link: ChatLink, c: CrewStepContext, stamp: number, item: ChatItem, to?: string): WireBits | null {
  // Direct messages never leave by this line, so none is encoded unsealed. Kinds that chat does
  // not know are dropped.
  if (item.kind !== "chat-dm") return CHAT_KINDS.includes(item.kind) ? encodeItem(item.kind, item.body, stamp) : null;
  // A direct message without an addressee is not sent at all, rather than sent to everyone.
  const sealed = to === undefined ? null : sealedMessage(link, c, item.body, to);
  return sealed && encodeItem("chat-dm", sealed, stamp);
}

/** A direct message is for one device's eyes: the others of the crew may carry it, and cannot read it. */
function sealedMessage(
  { messageBoxes, replica }: ChatLink,
  c: CrewStepContext,
  body: unknown,
  to: string,
): { readonly id: string; readonly x: SealedBox } | null {
  const { id, h, t, b } = recordOf(body);
  // Without a known key for that member there is nothing to seal to, and the message is skipped.
  const key = replica && memberOf(replica.doc, to)?.key?.v;
  if (!key || typeof id !== "string") return null;
  // The key is part of the name, so a member with a new key gets a new box. The words are not, so
  // an id has to keep standing for the same words.
  const name = `${id}|${to}|${key}`;
  // The id stays outside the box, where the receiver needs it to open the box.
  const words = utf8(JSON.stringify({ h, t, b }));
  // The id also goes into the box's use, and `openedMessage` has to name the same one.
  const x = messageBoxes.get(name) ?? sealBox((count) => c.rand(count), key, words, BOX_USES.directMessage(id));
  if (!x) return null;
  keepRecent(messageBoxes, name, x, BOXES_KEPT);
  return { id, x };
}

/** Hands an item of a member to chat. */
export function takeChat(link: Link, c: CrewStepContext, { kind, body, sender: from, to }: HeardItem): void {
  // A kind that is not chat's gives undefined, and the item goes no further.
  const known = CHAT_KINDS.find((one) => one === kind);
  // Null means a direct message that is not for this device or did not open; it is dropped without
  // word to chat.
  const opened = known === "chat-dm" ? openedMessage(link, body, to) : body;
  if (known && opened !== null) c.crewNews({ kind: "chat-item", from, item: { kind: known, body: opened } });
}

function openedMessage({ vault }: Link, body: unknown, to: string | undefined): object | null {
  const { id, x } = recordOf(body);
  // Checked before any opening: a message for another member is left alone.
  if (to !== vault.selfId || typeof id !== "string" || !isSealedBox(x)) return null;
  const words = openBox(vault.devicePriv, x, BOX_USES.directMessage(id));
  // A box that does not open gives no words and so no message, and what opens must still parse to
  // a record.
  const message = words && parseSentJson(fromUtf8(words));
  if (!isRecord(message)) return null;
  // Takes only the three fields that the sender sealed, and puts the id from outside the box back
  // with them.
  const { h, t, b } = message;
  return { id, h, t, b };
}
