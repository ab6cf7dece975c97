// The problem reports on this device, of every account, and the files that go with them.
import { type KvStore, openKvStore, STRICT_DURABILITY } from "../../../storage/database.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { type ProblemReport, parseReport } from "./problemReport.ts";

/** Sent ones are on the server too: the newest stay for their pictures. */
const SENT_KEPT = 20;

export interface ReportStoreParts {
  readonly reports: KvStore;
  readonly files: KvStore;
  /** Tells the other tabs. */
  readonly channel: Pick<BroadcastChannel, "postMessage" | "addEventListener"> | null;
}

const fileKey = (report: string, media: string): string => `${report}/${media}`;

export class ReportStore {
  private readonly parts: ReportStoreParts;
  private readonly changes = new Listeners<void>();

  constructor(parts: ReportStoreParts) {
    this.parts = parts;
    parts.channel?.addEventListener("message", () => this.changes.tell());
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  async read(id: string): Promise<ProblemReport | null> {
    return parseReport(await this.parts.reports.get(id));
  }

  /** The newest first. */
  async list(): Promise<readonly ProblemReport[]> {
    const values = await this.parts.reports.values();
    return values.flatMap((value) => parseReport(value) ?? []).sort((a, b) => b.sentAt - a.sentAt);
  }

  /** Fails when the device did not keep it. */
  async save(report: ProblemReport): Promise<void> {
    if (!(await this.parts.reports.put(report.id, report))) throw new Error("The device could not keep the report");
    this.parts.channel?.postMessage(null);
    this.changes.tell();
  }

  async keepFile(report: string, media: string, file: Blob): Promise<void> {
    const isKept = await this.parts.files.put(fileKey(report, media), file);
    if (!isKept) throw new Error("The device could not keep the file");
  }

  async file(report: string, media: string): Promise<Blob | null> {
    const file = await this.parts.files.get(fileKey(report, media)).catch(() => null);
    return file instanceof Blob ? file : null;
  }

  async dropFiles({ id, media }: Pick<ProblemReport, "id" | "media">): Promise<void> {
    if (media.length > 0) await this.parts.files.delete(...media.map((one) => fileKey(id, one.id)));
  }

  /** Lets go of sent reports: all of an account that was left, else those beyond the newest. */
  async tidy(left?: string): Promise<void> {
    const sent = (await this.list()).filter(({ state }) => state === "sent");
    const going = left === undefined ? sent.slice(SENT_KEPT) : sent.filter(({ userId }) => userId === left);
    if (going.length > 0) await this.parts.reports.delete(...going.map(({ id }) => id));
  }
}

export const reportStore = new ReportStore({
  reports: openKvStore("quillomarn-reports", globalThis.indexedDB, STRICT_DURABILITY.durability),
  files: openKvStore("quillomarn-report-files", globalThis.indexedDB, STRICT_DURABILITY.durability),
  channel: typeof BroadcastChannel === "undefined" ? null : new BroadcastChannel("quillomarn-reports"),
});
