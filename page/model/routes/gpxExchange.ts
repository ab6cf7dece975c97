// Plans out to other programs as GPX files, and in from theirs.
import { t } from "../../../src/i18n/index.ts";
import { readGpx, writeRoutesGpx } from "../../../src/route/gpxFile.ts";
import { cutText, type Plan } from "../../../src/route/planRecord.ts";
import { siteRoot } from "../../backend/buildSettings.ts";
import { shareFile } from "../../platform/fileShare.ts";
import { timeId } from "../../run/timeId.ts";
import type { Outcome } from "../outcome.ts";
import type { PlanStore } from "./planStore.ts";

/** A longer file is not read: no plan of ours fills a hundredth of it. */
const GPX_BYTES_MAX = 16 * 1024 * 1024;
const FILE_NAME_MAX = 80;

/** What file systems refuse in a name becomes a blank. */
export function gpxFileName(title: string): string {
  const name = title.replace(/[\\/:*?"<>|\p{Cc}\s]+/gu, " ").trim();
  return `${cutText(name, FILE_NAME_MAX) || "plan"}.gpx`;
}

export async function exportGpx(plans: readonly Plan[]): Promise<void> {
  const given = plans.filter(({ graph }) => graph.stops.length > 0);
  const [first] = given;
  if (!first) return;
  const title = given.length === 1 ? first.name || t("plans.unnamedPlan") : t("plans.routes");
  const text = writeRoutesGpx(given, [], { site: siteRoot });
  await shareFile({ text, mime: "application/gpx+xml", name: gpxFileName(title), title });
}

type GpxSource = Pick<File, "name" | "size" | "text">;

/** Answers the line that the user reads. */
export async function importGpx(file: GpxSource, store: Pick<PlanStore, "put">): Promise<Outcome> {
  const text = file.size > GPX_BYTES_MAX ? null : await file.text().catch(() => null);
  if (text === null) return { ok: false, message: t("plans.import.unreadable") };
  const defaultName = file.name.replace(/\.[^.]*$/, "").trim() || t("plans.importedRoute");
  let read: ReturnType<typeof readGpx>;
  try {
    read = readGpx(text, timeId, Date.now(), defaultName, []);
  } catch {
    return { ok: false, message: t("plans.import.notGpx") };
  }
  const added = read.plans.filter((plan) => plan.graph.stops.length > 0 && store.put(plan)).length;
  const { refused, marks } = read;
  const lines = [
    added > 0 ? t("plans.import.added", { what: t("plans.import.plans", { n: added }) }) : t("plans.import.none"),
    ...(refused > 0 ? [t("plans.import.leftOut", { n: refused })] : []),
    ...(marks.length > 0 ? [t("plans.import.marksLeftOut", { n: marks.length })] : []),
  ];
  return { ok: added > 0, message: lines.join(" ") };
}
