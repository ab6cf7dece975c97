// The crew's key in her document: which key it gives, who lacks it, and who makes the next one.
import { fromUtf8, utf8 } from "../../../bytes.ts";
import { type EcKeyPair, newEcKeyPair } from "../../../crypto.ts";
import { recordsOf } from "../../../json.ts";
import { CREW_KEY, newCrewKey } from "../sealing/crewKeys.ts";
import { BOX_USES } from "../sealing/labels.ts";
import { isSealedBox, openBox, type SealedBox, sealBox } from "../sealing/sealedBox.ts";
import { type DocCell, sinceOf } from "./cell.ts";
import type { CrewDoc, CrewEpoch, CrewMember } from "./crewDoc.ts";
import { activeMembers, memberOf } from "./crewRoles.ts";
import { compareHlc, isCount } from "./hlc.ts";

type Random = (count: number) => Uint8Array;

/** The key that the document gives this device, whatever its number. Null: none, or its box does not open. */
export function keyIn(
  doc: CrewDoc,
  selfId: string,
  priv: Uint8Array,
): { readonly key: string; readonly epoch: number } | null {
  const box = boxOf(doc, selfId);
  const opened = box && openBox(priv, box, BOX_USES.epoch);
  const key = opened ? fromUtf8(opened) : "";
  return doc.epoch && CREW_KEY.test(key) ? { key, epoch: doc.epoch.v.n } : null;
}

/** `k`: the end of the device key that it was sealed to. Older builds write none. */
type KeyBox = SealedBox & { readonly k?: unknown };

const endOf = (deviceKey: string): string => deviceKey.slice(-8);

function keyBox(random: Random, deviceKey: string, key: string, sender?: EcKeyPair): KeyBox | null {
  const box = sealBox(random, deviceKey, utf8(key), BOX_USES.epoch, sender);
  return box && { ...box, k: endOf(deviceKey) };
}

function boxOf({ epoch }: CrewDoc, member: string): KeyBox | null {
  const box = epoch && Object.hasOwn(epoch.v.keys, member) ? epoch.v.keys[member] : null;
  return isSealedBox(box) ? box : null;
}

/**
 * The cell's value with a box more, for a member that the writer of the key did not know yet. `own`: this device and the
 * key that it uses. Null when there is nothing to add: the crew never changed her key, the member has a box or no device
 * key, or this device itself has none and so does not know which key the others have.
 */
export function withBoxFor(
  random: Random,
  doc: CrewDoc,
  member: string,
  own: { readonly id: string; readonly key: string },
): CrewEpoch | null {
  const { epoch } = doc;
  const deviceKey = memberOf(doc, member)?.key;
  if (!epoch || !deviceKey || !boxOf(doc, own.id)) return null;
  const held = boxOf(doc, member);
  // The member may be another device now. One of an older build was sealed to it if it is younger than its key.
  const isItsOwn = held?.k === undefined ? compareHlc(deviceKey.at, epoch.at) <= 0 : held.k === endOf(deviceKey.v);
  if (held && isItsOwn) return null;
  const box = keyBox(random, deviceKey.v, own.key);
  return box && { n: epoch.v.n, keys: { ...epoch.v.keys, [member]: box } };
}

/** Who has the key that the document gives: its maker needs no box. */
const holdsKey = ({ v, by }: DocCell<CrewEpoch>, member: string): boolean =>
  member === by || Object.hasOwn(v.keys, member);

/**
 * Those that are gone, and yet have the key under which this device speaks: they left by themselves, or whoever made it had not
 * heard of their removal. The crew's first key has no boxes: whoever left has it, and a removal would have brought the next one.
 */
export function goneHolders(doc: CrewDoc, selfId: string): readonly string[] {
  const { epoch, members } = doc;
  const gone = Object.values(members).filter(({ status }) => status.v !== "active");
  // One that was not made for this device leaves it with the key before, which all had.
  const isHolder = ({ id, status }: CrewMember) =>
    epoch ? !holdsKey(epoch, selfId) || holdsKey(epoch, id) : status.v === "left";
  return gone.filter(isHolder).map(({ id }) => id);
}

/**
 * Members that left while nobody was there to hear it, as the server says; who was invited since is one. At anchor it is not
 * believed: a watch may rest on them.
 */
export function leftUnheard(doc: CrewDoc, told: unknown): readonly string[] {
  if (doc.anchor?.v) return [];
  return recordsOf(told).flatMap(({ device, at }) => {
    const status = typeof device === "string" ? memberOf(doc, device)?.status : undefined;
    return status?.v === "active" && sinceOf(status) < Number(at) ? `${device}` : [];
  });
}

/**
 * Others that somebody let in who had been removed: a member that slept over the removal took them for invited. The stamps say
 * which was first, and the times too: either alone may go by a clock that is wrong.
 */
export function letInByRemoved(doc: CrewDoc, selfId: string): readonly string[] {
  const isSo = ({ id, status }: CrewMember) => {
    const host = memberOf(doc, status.by)?.status;
    if (id === selfId || host?.v !== "removed") return false;
    return compareHlc(host.at, status.at) < 0 && sinceOf(host) < sinceOf(status);
  };
  return activeMembers(doc)
    .filter(isSo)
    .map(({ id }) => id);
}

/**
 * Whether somebody removed who speaks under this device's key was invited again: it has no box with that key, so a member must
 * have handed it over. Where this device has no box either, both speak under the key before, which the removed one kept.
 */
export const wasInvitedAgain = ({ epoch }: CrewDoc, member: string, selfId: string): boolean =>
  epoch !== undefined && holdsKey(epoch, selfId) && !holdsKey(epoch, member);

/** Of all that see such holders, the first member that is there makes the next key. `isHeard`: lately. */
export function needsNextKey(doc: CrewDoc, selfId: string, isHeard: (member: string) => boolean): boolean {
  if (goneHolders(doc, selfId).length === 0) return false;
  return activeMembers(doc).find(({ id }) => id === selfId || isHeard(id))?.id === selfId;
}

/** A new key for all active members. `epoch`: the number of the present one. */
export function nextKeyCell(
  random: Random,
  doc: CrewDoc,
  epoch: number,
): { readonly key: string; readonly cell: CrewEpoch } {
  const key = newCrewKey(random);
  // One key pair for all boxes: another for each would take half as long again.
  const sender = newEcKeyPair(random);
  const keys: Record<string, KeyBox> = {};
  for (const { id, key: deviceKey } of activeMembers(doc)) {
    const box = deviceKey ? keyBox(random, deviceKey.v, key, sender) : null;
    if (box) keys[id] = box;
  }
  // The number only counts the changes: a key is known by its channel.
  return { key, cell: { n: isCount(epoch + 1) ? epoch + 1 : 0, keys } };
}
