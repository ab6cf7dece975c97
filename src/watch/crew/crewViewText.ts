// What a crew view says, in a few plain lines, for a terminal and for tests.
import { personsDevice } from "../../deviceNames.ts";
import type { CrewMemberView, CrewNotice, CrewView, OwnCrewView, PairingView, SelfView } from "./crewView.ts";

/** Ages are told coarsely: the text changes when the picture does, and not with every second. */
export function crewViewText({ self, crew, members, pairing, notices, call, reachable, problem }: CrewView): string {
  // The order here is the order on the screen. A part with nothing to say spreads an empty list,
  // so it leaves no blank line. Of the notices only the last is told, and without a crew the lack
  // of a way to other devices is not mentioned.
  const lines = [
    ...(crew ? crewLines(crew, self, members) : ["in no crew"]),
    ...pairingLines(pairing),
    ...(call ? [`call ${call.phase}${call.endedReason ? `: ${call.endedReason}` : ""}`] : []),
    ...notices.slice(-1).map(noticeLine),
    ...(crew && !reachable ? ["no way to any other device"] : []),
    ...(problem ? [problem] : []),
  ];
  return lines.join("\n");
}

/**
 * `members` is counted without this device, hence the one added: two members give "3 aboard". A
 * vessel whose name is empty reads the same as no vessel.
 */
function crewLines(crew: OwnCrewView, self: SelfView, members: readonly CrewMemberView[]): string[] {
  const { vessel, anchor, watchFromCrew, otherFormats } = crew;
  return [
    `crew of ${vessel?.name || "no vessel"}: ${1 + members.length} aboard${self.captain ? ", this device is captain" : ""}`,
    ...members.map(memberLine),
    anchor ? `anchor ${anchor.lat.toFixed(5)} ${anchor.lon.toFixed(5)}, circle ${anchor.radiusM} m` : "no anchor",
    ...(watchFromCrew ? ["the alarm here rests on the crew"] : []),
    ...(otherFormats.length > 0 ? ["fetching the format of another version"] : []),
  ];
}

function memberLine({ name, label, kind, captain, path, live, quiet, fix, alarm }: CrewMemberView): string {
  // Facts that do not hold stay in the list as falsy values until the filter below drops them.
  // `path` outlives `live`: with a path but not live the member is "not heard now", and without
  // either "never heard". A member without `alarm` gets no word about it, which differs from
  // "alarm off".
  const facts = [
    captain && "captain",
    live ? `heard over ${path}` : path ? "not heard now" : "never heard",
    quiet && "quiet",
    fix ? `position ${ageText(fix.ageMs)}` : "no position",
    alarm && (alarm.off ? "alarm off" : "alarm on"),
  ];
  return `  ${personsDevice(name, label, kind)}: ${facts.filter(Boolean).join(", ")}`;
}

/**
 * The rows must stay in ascending order, since the first limit above the age is taken. Limits are
 * exclusive: 4999 ms is "of now", 5000 ms already "of the last minute".
 */
const AGES: readonly (readonly [belowMs: number, words: string])[] = [
  [5_000, "of now"],
  [60_000, "of the last minute"],
  [3_600_000, "of the last hour"],
];

/**
 * An age of 3600000 ms or more matches no row and falls through to the last words.
 */
const ageText = (ageMs: number): string => AGES.find(([belowMs]) => ageMs < belowMs)?.[1] ?? "older than an hour";

/**
 * The order of the checks decides: a finished joining hides the phase, and `end` is told only when
 * neither inviting nor joining is under way.
 */
function pairingLines({ phase, code, withName, joined, end }: PairingView): string[] {
  if (joined) return [`joined with ${withName || joined}`];
  if (phase === "inviting") return [`invite ${code}`];
  if (phase === "joining") return [`joining ${withName || "a crew"}`];
  return end ? [`joining or inviting ended: ${end}`] : [];
}

/**
 * Each kind returns its own text and there is no default. A kind without a case would give
 * undefined, which the join in `crewViewText` turns into an empty line.
 */
function noticeLine(notice: CrewNotice): string {
  switch (notice.kind) {
    case "refused":
      return `refused ${notice.command}: ${notice.why}`;
    case "raised":
    case "silenced":
      return `${notice.kind} by ${notice.name ?? "a crew device"}`;
    case "captain":
      return notice.automatic ? "the captain left, and the next one took over" : "there is another captain";
    case "disbanded":
      return `crew ended by ${notice.by ?? "this device"}`;
    case "removed":
      return "removed from the crew";
  }
}
