// Plans out to other programs as GPX files, and in from theirs.
import { andList, t } from "../../../src/i18n/index.ts";
import { readGpx, writeRoutesGpx } from "../../../src/route/gpxFile.ts";
import type { Mark } from "../../../src/route/mark.ts";
import { cutText, type Plan } from "../../../src/route/planRecord.ts";
import { siteRoot } from "../../backend/buildSettings.ts";
import { shareFile } from "../../platform/fileShare.ts";
import { timeId } from "../../run/timeId.ts";
import type { MarksStore } from "../marks/marksStore.ts";
import type { Outcome } from "../outcome.ts";
import type { PlanStore } from "./planStore.ts";

/** A longer file is not read: no plan of ours fills a hundredth of it. */
const GPX_BYTES_MAX = 16 * 1024 * 1024;
const FILE_NAME_MAX = 80;

/** What file systems refuse in a name becomes a blank. */
export function gpxFileName(title: string): string {
  // A whole run of refused characters, control characters and white space becomes one blank, so "A
  // / B" gives "A B" and not three blanks in a row.
  const name = title.replace(/[\\/:*?"<>|\p{Cc}\s]+/gu, " ").trim();
  // The ending is added after the cut, so a long title cannot push it out.
  return `${cutText(name, FILE_NAME_MAX) || "plan"}.gpx`;
}

/** Those that hold anything, with their marks. */
export async function exportGpx(plans: readonly Plan[], marks: readonly Mark[]): Promise<void> {
  // A plan without waypoints still goes along when one of the marks belongs to it.
  const given = plans.filter(({ id, graph }) => graph.stops.length > 0 || marks.some(({ planId }) => planId === id));
  const [first] = given;
  // Without a plan the marks alone are enough for a file, which then has the word for marks as its
  // title.
  if (!first && marks.length === 0) return;
  // A single plan lends the file its name; several share a common word.
  const alone = given.length === 1 && first ? first.name || t("plans.unnamedPlan") : t("plans.routes");
  const title = first ? alone : t("plans.marks");
  const text = writeRoutesGpx(given, marks, { site: siteRoot });
  await shareFile({ content: text, mime: "application/gpx+xml", name: gpxFileName(title), title });
}

type GpxSource = Pick<File, "name" | "size" | "text">;

/** Answers the line that the user reads. */
export async function importGpx(
  file: GpxSource,
  store: Pick<PlanStore, "put">,
  marks: Pick<MarksStore, "marks" | "putAll">,
): Promise<Outcome> {
  // The size is looked at first, so that a file above the limit is not loaded into memory. A
  // failed read ends as the same null.
  const text = file.size > GPX_BYTES_MAX ? null : await file.text().catch(() => null);
  if (text === null) return { ok: false, message: t("plans.import.unreadable") };
  // Takes off the last ending only: "Home.gpx" gives "Home", "a.b.gpx" gives "a.b". A name such as
  // ".gpx" leaves nothing and gets the general word.
  const defaultName = file.name.replace(/\.[^.]*$/, "").trim() || t("plans.importedRoute");
  const now = Date.now();
  let read: ReturnType<typeof readGpx>;
  try {
    read = readGpx(text, timeId, now, defaultName, marks.marks);
  } catch {
    return { ok: false, message: t("plans.import.notGpx") };
  }
  // The filter stores as it goes: each plan is put, and those for which put answers nothing are
  // not counted in the message.
  const plans = read.plans.filter((plan) => store.put(plan));
  const home = new Map(read.members.map(({ markId, planId }) => [markId, planId]));
  // Marks of this device that the file places in a plan are copied with the new planId. The others
  // are left out of the write.
  const known = marks.marks.flatMap((mark) => {
    const planId = home.get(mark.id);
    return planId === undefined ? [] : [{ ...mark, planId, updatedAt: now }];
  });
  // Runs after the plans were put, and hands over new and known marks in one call. A new mark that
  // no plan claims gets null.
  marks.putAll([...read.marks.map((mark) => ({ ...mark, planId: home.get(mark.id) ?? null })), ...known]);
  // Known marks that merely joined a plan are not counted here. A kind with a count of zero is
  // left out of the sentence.
  const added = [
    ...(plans.length > 0 ? [t("plans.import.plans", { n: plans.length })] : []),
    ...(read.marks.length > 0 ? [t("plans.import.marks", { n: read.marks.length })] : []),
  ];
  const lines = [
    added.length > 0 ? t("plans.import.added", { what: andList(added) }) : t("plans.import.none"),
    ...(read.refused > 0 ? [t("plans.import.leftOut", { n: read.refused })] : []),
  ];
  // Refused entries add a sentence of their own but do not spoil the outcome: one plan added and
  // one left out is still ok.
  return { ok: added.length > 0, message: lines.join(" ") };
}
