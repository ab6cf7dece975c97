/*
 * Runs chat items from one device to another without a network. Each device has a real vault and a
 * link whose `sealOut` only records the frames; `hears` then encodes and decodes what Ada recorded
 * and gives it to Ben's `takeChat`. Both links hold the same document, in which Ben has a key and
 * Cy has none, and the tests on direct messages and on the members' facts rest on that difference.
 */
import { beforeEach, expect, test } from "vitest";
import { madeCrewDoc, stampAt, written, wrote } from "../../../../../test/made/madeCrewDoc.ts";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import type { ChatItem } from "../../../chat/chatItem.ts";
import type { Replica } from "../../document/replica.ts";
import { Vault } from "../../identity/vault.ts";
import type { Transport } from "../../transport/transport.ts";
import { decodeFrame, encodeFrame } from "../../wire/crewFrame.ts";
import { OWN_TABLE } from "../../wire/schemaTable.ts";
import type { WireBits } from "../../wire/wireType.ts";
import type { Link, SendHow } from "../linkState.ts";
import { sharingFolder } from "./sharingFolder.ts";

const CY = "0c0c0c0c0c0c";

/** A device, and the frames that it sealed. */
function device(c: MadeStep) {
  const frames: { readonly items: readonly WireBits[]; readonly how: SendHow }[] = [];
  const transport: Partial<Transport> = {
    server: { session: null, backend: null, online: true, joined: false },
    heardNow: () => true,
  };
  const { link } = madeLink({
    vault: new Vault(c),
    transport: transport as Transport,
    // Stands in for the sealing of whole frames, and keeps the items and their addressee. The
    // boxes of direct messages are still really sealed before they get here.
    sealOut: (_, __, items, how = {}) => {
      frames.push({ items, how });
      return true;
    },
  });
  return { c, frames, link: Object.assign(link, sharingFolder(link).ops) as Link };
}

let ada: ReturnType<typeof device>;
let ben: ReturnType<typeof device>;

beforeEach(() => {
  const c = new MadeStep();
  ada = device(c);
  // Another device has other random numbers.
  ben = device(Object.assign(new MadeStep(), { rand: c.rand }));
  // Both vaults must exist before the document, which is built from their ids and Ben's public
  // key.
  const [a, b] = [ada, ben].map(({ link }) => link.vault);
  let doc = madeCrewDoc(a?.selfId ?? "", b?.selfId ?? "", CY);
  doc = wrote(doc, b?.selfId ?? "", { key: b?.devicePub ?? "", account: "ben", caps: ["chat"] }, 10);
  // The same account as Ben's, so the two devices belong to one person. Cy gets neither key nor
  // caps here.
  doc = wrote(doc, CY, { account: "ben" }, 11);
  for (const { link } of [ada, ben]) link.replica = { crewId: "c1", doc } as Replica;
});

/** What Ben's chat gets of Ada's frames. */
function hears(): readonly unknown[] {
  const head = { sender: ada.link.vault.selfId, dev: ada.link.vault.dev, seq: 1, hlc: ada.c.t };
  // Takes the frames out, so each call hears only what was sent since the last one.
  for (const { items, how } of ada.frames.splice(0)) {
    // `only` on the sending side becomes `to` on the receiving side, which `takeChat` needs to
    // accept a direct message.
    const to = how.only === undefined ? {} : { to: how.only };
    const frame = decodeFrame(encodeFrame({ ...head, ...to }, items), OWN_TABLE);
    for (const item of frame?.items ?? []) ben.link.takeChat(ben.c, { ...head, ...to, ...item });
  }
  return ben.c.news.splice(0).flatMap((news) => (news.kind === "chat-item" ? [[news.item.kind, news.item.body]] : []));
}

const line: ChatItem = { kind: "chat", body: { id: "1", b: "Fish is ready" } };
const direct: ChatItem = { kind: "chat-dm", body: { id: "2", h: "d:ada:ben", t: 7, b: "Happy birthday" } };

test("items reach the other devices' chat", () => {
  ada.link.sendItems(ada.c, [line]);
  expect(hears()).toEqual([["chat", line.body]]);
});

test("a direct message is read by its one member alone, and sealed once", () => {
  const benId = ben.link.vault.selfId;
  ada.link.sendItems(ada.c, [direct], benId);
  const [first] = ada.frames;
  ada.link.sendItems(ada.c, [direct], benId);
  // Sealing draws random numbers, so equal frames mean that the first box was used again.
  expect(ada.frames[1]).toEqual(first);
  expect(hears()).toEqual([
    ["chat-dm", direct.body],
    ["chat-dm", direct.body],
  ]);
  // Not to all, and not to one whose key nobody knows.
  ada.link.sendItems(ada.c, [direct]);
  // The document holds no key for Cy, so no box can be made and no frame leaves.
  ada.link.sendItems(ada.c, [direct], CY);
  expect(ada.frames).toEqual([]);
  // Addressed to Ben, but its body has neither id nor box, so chat gets nothing.
  ben.link.takeChat(ben.c, { ...first, kind: "chat-dm", body: {}, sender: CY, dev: "", seq: 1, hlc: 1, to: benId });
  expect(ben.c.news).toEqual([]);
});

test.each([
  ["so many items", 1, [255, 45]],
  ["so many bytes", 20, [204, 96]],
])("a frame takes %s and no more", (_, length, counts) => {
  // 300 items, each with a body of one or twenty letters. The short ones reach the limit of items
  // at 255 and leave 45; the long ones reach the limit of bytes at 204 and leave 96.
  const items = Array.from({ length: 300 }, () => ({ kind: "chat-ack", body: { i: "x".repeat(length) } }) as ChatItem);
  ada.link.sendItems(ada.c, items);
  expect(ada.frames.map(({ items: { length: count } }) => count)).toEqual(counts);
});

test("chat knows who is in the crew, and since when each person is", () => {
  const { members, vessel, account } = ada.link.chatFacts(ada.c);
  expect([vessel, account]).toEqual([null, ""]);
  // Ada's own device is not among the members.
  expect(members).toMatchObject([
    { id: ben.link.vault.selfId, account: "ben", chat: true, key: true, heard: true, since: 1 },
    { id: CY, account: "ben", chat: false, key: false, since: 1 },
  ]);
  // Both are taken off, and one of them is invited again.
  const benId = ben.link.vault.selfId;
  let doc = ada.link.replica?.doc ?? madeCrewDoc(benId);
  for (const id of [benId, CY]) doc = written(doc, { t: "member", id, status: "removed" }, 20);
  // Ben's membership begins anew at 30, after both of the person's devices were off, so the time
  // of before does not count.
  doc = written(doc, { t: "member", id: benId, joinedAt: stampAt(30), status: "active" }, 30);
  ada.link.replica = { crewId: "c1", doc } as Replica;
  expect(ada.link.chatFacts(ada.c).members).toMatchObject([{ id: benId, since: 30 }]);
  // A link that is leaving its crew tells chat of nobody, though the replica is still there.
  ada.link.leaving = { untilM: 1, again: [] };
  expect(ada.link.chatFacts(ada.c).members).toEqual([]);
});
