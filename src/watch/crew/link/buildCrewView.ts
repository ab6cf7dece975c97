// Builds what the page and the core read of the crew.
import { NO_CONTACTS } from "../../../contacts.ts";
import { INSTRUMENT_KEYS } from "../../../crew/relayedReadings.ts";
import { deviceName } from "../../../deviceNames.ts";
import type { Draft } from "../../../nmea/reading.ts";
import { ATTITUDE_HISTORY_MS } from "../../../time/freshness.ts";
import type { CrewStepContext } from "../../context.ts";
import { sessionAccount } from "../account/session.ts";
import type {
  CrewMemberView,
  CrewVesselView,
  CrewView,
  MemberAisView,
  MemberInstrumentsView,
  OwnCrewView,
  SelfView,
} from "../crewView.ts";
import type { CrewDoc, CrewMember } from "../document/crewDoc.ts";
import { disbandStops, disembarkAlso, mayDisband, mayRemove } from "../document/crewRights.ts";
import {
  activeMembers,
  crewCaptainId,
  crewVessel,
  crewVesselOwner,
  memberName,
  personContacts,
  vesselEditor,
} from "../document/crewRoles.ts";
import type { Replica } from "../document/replica.ts";
import { crewOf, keyProofs, type Link, type PeerFix } from "./linkState.ts";

/** Ages in it are as of now. */
export function buildView(link: Link, c: CrewStepContext): CrewView {
  const { transport, vault, pairing } = link;
  const { session, online } = transport.server;
  // Everything about the crew hangs on this one answer. When it is null, `crew` is null and
  // `members` is empty, and instruments and AIS, which are built from `members`, are empty too.
  // What belongs to this device, such as its session and notices, is still filled in.
  const replica = crewOf(link);
  const members = replica ? membersOf(link, c, replica.doc) : [];
  // Undefined as long as the clock cannot tell the time; the key is then left out of the view.
  const clock = link.clock.now(c.m);
  // Members without instruments or AIS answer null, which the `?? []` turns into no entry. Of two
  // problems the vault's is shown before the transport's.
  return {
    startId: link.startId,
    at: c.t,
    ...(clock && { clock }),
    self: selfView(link, replica?.doc ?? null),
    crew: replica && crewView(link, c, replica, members),
    members,
    instruments: members.flatMap((member) => instrumentsOf(link, c, member) ?? []),
    ais: members.flatMap((member) => aisOf(link, c, member) ?? []),
    pairing: pairing.view,
    notices: link.notices,
    signals: link.signals,
    call: link.callView(),
    reachable: transport.reachable,
    internetOnline: online,
    internet: transport.internet,
    session,
    sessionRefused: transport.sessionRefused,
    problem: vault.problem ?? transport.problem,
  };
}

/**
 * Works without a crew as well: `doc` is null then, and this device is no captain. An empty
 * account name becomes null, so readers have one value to test for.
 */
function selfView({ vault, transport, camera }: Link, doc: CrewDoc | null): SelfView {
  const { id, name, nameAsked, label, contacts, kind, trackShare } = vault.self;
  return {
    id,
    name,
    nameAsked,
    label,
    contacts,
    kind,
    trackShare,
    captain: doc !== null && crewCaptainId(doc) === id,
    account: sessionAccount(transport.server.session) || null,
    camera: camera.view,
  };
}

/**
 * Takes the members already built, since `anyPathUp` is read off their `live` flags; link states
 * are not asked for a second time.
 */
function crewView(
  link: Link,
  c: CrewStepContext,
  { doc, epoch }: Replica,
  members: readonly CrewMemberView[],
): OwnCrewView {
  const { selfId } = link.vault;
  const { crewId, anchor, settings } = doc;
  // The captain's settings go out with who set them and when, or as null if there are none. An
  // anchor that was never set and one whose value is null both read as null.
  const { captain } = settings;
  return {
    crewId,
    epoch,
    boatProof: keyProofs(link)?.boatProof ?? "",
    captainId: crewCaptainId(doc),
    captainSettings: captain ? { values: captain.v, by: captain.by, at: captain.at.wall } : null,
    vessel: vesselView(doc, selfId),
    anyPathUp: members.some(({ live }) => live),
    anchor: anchor?.v ?? null,
    watchFromCrew: link.core.watchFromCrew(crewId),
    disbandStops: disbandStops(doc, selfId, (member) => memberName(doc, member)),
    mayDisband: mayDisband(doc, selfId),
    disembarks: disembarkAlso(doc, selfId),
    otherFormats: link.otherFormats(c.m),
  };
}

/**
 * Null when the crew has no vessel. `edit` names one particular edit by its author, wall time and
 * logical count, such as "ab|1000|2", so two edits by one device in the same millisecond still
 * differ if their counts do.
 */
function vesselView(doc: CrewDoc, selfId: string): CrewVesselView | null {
  const vessel = crewVessel(doc);
  if (!vessel) return null;
  // This `at` is the stamp of the edit. The `at` inside `edit` is a separate, optional value,
  // passed on only when it is there.
  const { edit, by, at } = vessel;
  const { id, name, values } = edit;
  return {
    id,
    name,
    values,
    edit: [by, at.wall, at.logical].join("|"),
    editable: vesselEditor(doc, id, selfId),
    owned: Boolean(crewVesselOwner(doc, id)),
    ...(edit.at !== undefined && { at: edit.at }),
  };
}

// ---- the other members

function membersOf(link: Link, c: CrewStepContext, doc: CrewDoc): readonly CrewMemberView[] {
  const { selfId } = link.vault;
  // Worked out once for the whole list and handed to each member. This device is filtered out, as
  // `selfView` describes it.
  const captain = crewCaptainId(doc);
  const others = activeMembers<CrewMember>(doc).filter(({ id }) => id !== selfId);
  return others.map((member) => memberView(link, c, doc, member, captain));
}

/**
 * Joins what the crew document says of a member with what this device has heard from it and how it
 * is reached.
 */
function memberView(link: Link, c: CrewStepContext, doc: CrewDoc, member: CrewMember, captain: string): CrewMemberView {
  const { id, alarmSources, fromBow, aboard } = member;
  const { transport, instRelay } = link;
  // Missing when there is no record of this device. The member is listed all the same, with fix
  // and skew as null.
  const peer = link.peers.get(id);
  const { path, quietMs, live } = transport.link(c, id);
  // Made anew with most frames that come: an object put together of many is ten times as slow.
  const view: Draft<CrewMemberView> = {
    id,
    name: member.name.v,
    label: member.label?.v ?? "",
    kind: member.deviceKind?.v ?? "",
    contacts: personContacts(doc, id) ?? NO_CONTACTS,
    captain: id === captain,
    account: member.account?.v ?? null,
    removable: mayRemove(doc, link.vault.selfId, id),
    fix: peer?.fix ? fixView(link, c, peer.fix) : null,
    alarm: member.alarm?.v ?? null,
    trackShare: member.trackShare?.v !== false,
    camera: member.camera?.v ?? null,
    path,
    quietMs,
    live,
    skewMs: peer?.skewMs ?? null,
  };
  // The keys from here on are set only when they apply, so a reader must take a missing key as
  // "no" or "unknown". The first two test whether the entry exists and pass on even a value such
  // as 0 or false, while `aboard` is left out when its value is falsy.
  if (alarmSources) view.alarmSources = alarmSources.v;
  if (fromBow) view.fromBow = fromBow.v;
  if (aboard?.v) view.aboard = aboard.v;
  if (instRelay.quiet(id)) view.quiet = true;
  if (instRelay.screenOff(id)) view.locked = true;
  return view;
}

/**
 * Null when the clock cannot give the fix an age, so a position is never shown undated.
 */
function fixView({ clock }: Link, c: CrewStepContext, fix: PeerFix): CrewMemberView["fix"] {
  const ageMs = clock.age(fix, c.m);
  if (ageMs === undefined) return null;
  const { lat, lon, cog: hdg, sog: spd, acc } = fix;
  // Counted back from this device's time instead of copied from the fix: at 100000 with an age of
  // 3000 it is 97000. `fixAt` plus `ageMs` thus equals the view's `at`.
  return { lat, lon, hdg, spd, acc, ageMs, fixAt: c.t - ageMs };
}

/** A member without any young reading stays listed: it is known to have instruments. */
function instrumentsOf(link: Link, c: CrewStepContext, member: CrewMemberView): MemberInstrumentsView | null {
  const { clock, peers, relayNow } = link;
  const inst = peers.get(member.id)?.inst;
  if (!inst) return null;
  const readings: Draft<MemberInstrumentsView["readings"]> = {};
  for (const key of INSTRUMENT_KEYS) {
    const reading = inst.readings[key];
    // Undefined both for a reading that is absent and for one that cannot be dated, and either is
    // left out. The test is against undefined because an age of 0 is a good one.
    const ageMs = reading && clock.age(reading, c.m);
    if (ageMs !== undefined) readings[key] = { ...reading, ageMs };
  }
  // Projected before the filter below, which compares each `time` with this device's `c.t`.
  // Readings for which the projection gives nothing drop out here.
  const attitudes = inst.attitudeHistory.flatMap((reading) => clock.project(reading, c.t, c.m) ?? []);
  // `use` lists the groups for which this member is the chosen source: with depth chosen from Ben,
  // his entry has ["depth"] and another member's has []. With no choice made it is empty for
  // everyone.
  return {
    from: member.id,
    name: deviceName(member.label, member.kind),
    readings,
    attitudeHistory: attitudes.filter(({ time }) => c.t - time < ATTITUDE_HISTORY_MS),
    use: [...(relayNow?.chosen ?? [])].flatMap(([group, source]) => (source === member.id ? group : [])),
  };
}

/**
 * Unlike instruments, a member whose AIS has nothing left to show is not listed.
 */
function aisOf({ clock, peers }: Link, c: CrewStepContext, member: CrewMemberView): MemberAisView | null {
  const heard = peers.get(member.id)?.ais;
  if (!heard) return null;
  // Targets and own identities are both asked for at the same moment and by the same clock, and
  // either alone is enough for an entry.
  const targets = heard.view(c.m, clock);
  const own = heard.identities(c.m, clock);
  if (targets.length === 0 && own.length === 0) return null;
  return { from: member.id, name: deviceName(member.label, member.kind), targets, own };
}
