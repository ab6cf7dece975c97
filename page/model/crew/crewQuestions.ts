// The words asked before this device leaves its crew or joins one: what stops, and for whom.
import { deviceName, type KindNoun } from "../../../src/deviceNames.ts";
import { andList, t } from "../../../src/i18n/index.ts";
import type { CrewMemberView, CrewView } from "../../../src/watch/crew/crewView.ts";
import { CrewRoster } from "./crewRoster.ts";

export interface CrewQuestion {
  readonly title: string;
  readonly lines: readonly string[];
}

const filled = (lines: readonly (string | false | null | undefined)[]): string[] =>
  lines.filter((line): line is string => typeof line === "string" && line !== "");

const inOneLine = (...sentences: readonly (string | false | null | undefined)[]): string => filled(sentences).join(" ");

/** Members whose alarm takes its position or depth from one of these devices. */
function fedBy(members: readonly CrewMemberView[], devices: readonly string[]): CrewMemberView[] {
  const sources = new Set(devices.map((id) => `device:${id}`));
  return members.filter(({ alarmSources }) => {
    if (!alarmSources) return false;
    const { anchor, grounding, sounder } = alarmSources;
    return [...anchor, ...grounding, ...sounder].some((source) => sources.has(source));
  });
}

/** Whether those that stay watch the anchor. Of watchers that are not heard nothing is said. */
function anchorWatchOf(staying: readonly CrewMemberView[]): string {
  const watchers = staying.filter(({ alarmSources }) => alarmSources?.anchor.length);
  if (watchers.some(({ live }) => live)) return t("crew.leave.othersWatch");
  return staying.length > 0 && watchers.length === 0 ? t("crew.leave.nobodyWatches") : "";
}

/** Before this account's devices leave. `isSold`: she has another crew, though this one does not know it yet. */
export function crewLeaveWords(view: CrewView, isSold = false): CrewQuestion {
  const title = t("crew.leave.title");
  const { self, members, crew } = view;
  if (!crew) return { title, lines: [] };
  const vessel = crew.vessel?.name.trim() ?? "";
  const { disembarks } = crew;
  const along = disembarks.length > 0;
  const othersToo = members.length > disembarks.length;
  const leaving = [self.id, ...disembarks];
  const staying = members.filter(({ id }) => !disembarks.includes(id));
  const fed = fedBy(staying, leaving).map(({ label, kind }) => deviceName(label, kind));
  return {
    title,
    lines: filled([
      inOneLine(along ? allMine() : onlyThis(), wayBack()),
      inOneLine(
        crew.anchor && t(along ? "crew.leave.anchorMine" : "crew.leave.anchorThisDevice"),
        crew.anchor && anchorWatchOf(staying),
        fed.length > 0 && t("crew.leave.feeds", { n: fed.length, names: andList(fed) }),
        crew.watchFromCrew && t("crew.leave.ownAlarm"),
      ),
      inOneLine(
        othersToo && leaving.includes(crew.captainId) && t("crew.leave.newCaptain"),
        t(along ? "crew.leave.tracksEach" : "crew.leave.tracksThis"),
      ),
    ]),
  };

  /** Her owner's devices are let in when they ask; another's boat, and one of nobody's with others aboard, has to invite. */
  function wayBack(): string {
    const { owned = false, editable = false } = crew?.vessel ?? {};
    if (isSold || (owned ? !editable : othersToo)) return t("crew.leave.backInvited");
    if (along) return "";
    if (vessel === "") return t(othersToo ? "crew.leave.backCrewUnnamed" : "crew.leave.backUnnamed");
    return t(othersToo ? "crew.leave.backCrew" : "crew.leave.back", { vessel });
  }

  function allMine(): string {
    const names = disembarks.map((id) => {
      const member = members.find((one) => one.id === id);
      return member ? deviceName(member.label, member.kind) : t("crew.list.anotherOfYours");
    });
    const devices = andList(names);
    if (vessel === "") return t(`crew.leave.${othersToo ? "allMineCrewUnnamed" : "allMineUnnamed"}`, { devices });
    return t(`crew.leave.${othersToo ? "allMineCrew" : "allMine"}`, { vessel, devices });
  }

  function onlyThis(): string {
    const device = self.label.trim() || t("core.source.self");
    if (vessel === "") return t(`crew.leave.${othersToo ? "oneCrewUnnamed" : "oneUnnamed"}`, { device });
    return t(`crew.leave.${othersToo ? "oneCrew" : "one"}`, { vessel, device });
  }
}

export interface CrewJoining {
  /** The inviter's; empty where nobody knows it. */
  readonly name: string;
  /** A link was opened: nobody has pressed anything yet. */
  readonly fromLink: boolean;
  readonly anchorAlarmOn: boolean;
}

/** Null: joining ends nothing here, and was asked for. */
export function crewJoinWords({ crew }: CrewView, { name, fromLink, anchorAlarmOn }: CrewJoining): CrewQuestion | null {
  if (!crew && !fromLink && !anchorAlarmOn) return null;
  const title = name === "" ? t("crew.linkJoin.titleCrew") : t("crew.linkJoin.title", { name });
  return {
    title: crew ? t("crew.switch.title") : title,
    lines: filled([
      crew ? inOneLine(t("crew.switch.lead"), crew.watchFromCrew && t("crew.leave.ownAlarm")) : t("crew.linkJoin.lead"),
      anchorAlarmOn && t("crew.join.anchorAlarm"),
    ]),
  };
}

/** Before everybody leaves. */
export function crewDisbandWords(view: CrewView): CrewQuestion {
  const title = t("crew.disband.title");
  const { members, crew } = view;
  if (!crew) return { title, lines: [] };
  const vessel = crew.vessel?.name.trim() ?? "";
  const roster = new CrewRoster(view);
  const names = members.map(({ id }) => roster.named(id) || t("crew.list.aCrewDevice"));
  const devices = andList([t("crew.list.thisDevice"), ...names]);
  return {
    title,
    lines: filled([
      vessel === "" ? t("crew.disband.everyoneUnnamed", { devices }) : t("crew.disband.everyone", { vessel, devices }),
      crew.anchor && t("crew.disband.anchor"),
      ...crew.disbandStops,
      vessel === "" ? t("crew.disband.staysUnnamed") : t("crew.disband.stays", { vessel }),
    ]),
  };
}

/** What signing out says of the crew that this device leaves. */
export function crewSignOutLines({ self, members, crew }: CrewView, kind: KindNoun): string[] {
  if (!crew) return [];
  const noun = t(`core.noun.${kind}`);
  const boat = crew.vessel?.name.trim() ?? "";
  const fed = fedBy(members, [self.id]).map(({ label, kind }) =>
    t("crew.signOut.whose", { name: deviceName(label, kind) }),
  );
  return filled([
    boat === "" ? t("crew.signOut.leavesUnnamed", { noun }) : t("crew.signOut.leaves", { noun, boat }),
    crew.anchor && inOneLine(t("crew.signOut.anchor", { noun }), anchorWatchOf(members)),
    fed.length > 0 &&
      t("crew.signOut.fed", { n: fed.length, noun, names: fed.reduce((a, b) => t("crew.signOut.and", { a, b })) }),
    crew.watchFromCrew && t("crew.signOut.ownAlarm", { noun }),
  ]);
}
