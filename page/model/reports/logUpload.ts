// Sends a phone's logs to the product's service while the page is used. While nobody uses it, the core does.
import { t } from "../../../src/i18n/index.ts";
import { asText, type JsonRecord, listOf, recordOf } from "../../../src/json.ts";
import { type SourceSteps, sendSource } from "../../../src/watch/social/logUpload/sendSource.ts";
import { heldOf, isSent, type LogSource, readLogSource } from "../../../src/watch/social/logUpload/uploadReceipt.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { clockHere } from "../timeHere.ts";

/** So many bytes that wait are worth a word. */
const BIG_BYTES = 1e9;

export interface LogUploadHost {
  /** Of the phone: its logs, and a step of one of them. */
  readonly logs: () => Promise<unknown>;
  readonly step: (step: JsonRecord) => Promise<unknown>;
  /** Of the upload service. Fails where it has no answer. */
  readonly ask: (question: JsonRecord, token: string) => Promise<JsonRecord>;
  /** Whose logs may be sent; null: they stay here. */
  readonly owner: () => string | null;
  readonly token: () => string | null;
  /** The page is seen, and sending costs the user nothing. */
  readonly mayGo: () => boolean;
}

export class LogUpload {
  readonly changed = new Listeners<void>();
  private readonly host: LogUploadHost;
  private waiting: readonly LogSource[] = [];
  /** When the service last took something, in wall-clock milliseconds. */
  private takenAt = 0;
  private hasFailed = false;
  private running: Promise<void> | null = null;
  private isResting = false;
  /** The phone was told whether to keep what is not sent yet. */
  private isKept: boolean | null = null;

  constructor(host: LogUploadHost) {
    this.host = host;
  }

  /** How it stands, in the user's words. */
  get words(): string {
    const { host, waiting, takenAt } = this;
    if (host.owner() === null) return t("ops.logs.stayHere");
    const n = waiting.length;
    if (n === 0) return takenAt === 0 ? "" : t("ops.logs.allSent", { time: clockHere(takenAt) });
    const isBig = waiting.reduce((sum, { sourceSize }) => sum + sourceSize, 0) > BIG_BYTES;
    const words = t(isBig ? "ops.logs.waitingBig" : "ops.logs.waiting", { n });
    if (host.token() === null) return t("ops.logs.signIn", { waiting: words });
    if (this.running !== null && host.mayGo()) return t("ops.logs.sending", { n });
    return this.hasFailed ? t("ops.logs.failed", { waiting: words }) : words;
  }

  /** Sends what is new. Asked again and again: logs grow all the time. */
  async run(): Promise<void> {
    const owner = this.host.owner();
    if (this.running !== null || this.isResting || owner === null) return;
    this.hasFailed = false;
    this.running = this.send(owner).catch((error: unknown) => this.failed(error));
    await this.running;
    this.running = null;
    this.changed.tell();
  }

  /** Sends nothing more, and ends once nothing is under way. */
  async rest(): Promise<void> {
    this.isResting = true;
    await this.running;
  }

  wake(): void {
    this.isResting = false;
  }

  /** Whoever lets the logs be sent has them kept until they are; else the phone drops the oldest ones after a while. */
  async keepUnsent(on: boolean): Promise<void> {
    if (on === this.isKept) return;
    const value = JSON.stringify({ state: on ? "keep-unsent" : "" });
    for (const day of ["uploads", "tapes"]) {
      await this.host.step({ kind: "upload-policy", day, action: "ledger", value });
    }
    this.isKept = on;
  }

  private async send(owner: string): Promise<void> {
    await this.keepUnsent(true);
    const { deviceId, days } = recordOf(await this.host.logs());
    const sources = listOf(days).flatMap((day) => readLogSource(day) ?? []);
    this.takenAt = Math.max(this.takenAt, ...sources.map((source) => heldOf(source, owner)?.at ?? 0));
    this.waiting = sources.filter((source) => !isSent(source, owner));
    for (const source of this.waiting) {
      this.changed.tell();
      try {
        const isDone = await this.sendOne(source, owner, asText(deviceId) ?? "");
        if (!isDone) return;
        this.takenAt = Date.now();
        this.waiting = this.waiting.filter((other) => other !== source);
      } catch (error) {
        this.failed(error);
      }
    }
  }

  /** Answers whether the service has it all now: the page may have to stop before. */
  private async sendOne(source: LogSource, owner: string, deviceId: string): Promise<boolean> {
    const { host } = this;
    const { kind, day, segment, name } = source;
    const log = { kind, day, ...(segment !== undefined && { segment }) };
    const steps: SourceSteps = sendSource(source, owner, Date.now);
    let next = steps.next();
    while (!next.done) {
      const step = next.value;
      const token = host.token();
      if (this.isResting || token === null || host.owner() !== owner || !host.mayGo()) return false;
      const answer =
        "action" in step
          ? host.step({ ...log, ...(name !== undefined && { name }), ...step }).then(metaOf)
          : host.ask({ device_id: deviceId, ...log, ...step }, token);
      next = await answer.then(
        (value) => steps.next(value),
        (error: unknown) => steps.throw(error),
      );
    }
    return true;
  }

  private failed(error: unknown): void {
    this.hasFailed = true;
    console.warn("logs: not sent", error);
  }
}

const metaOf = (result: unknown): JsonRecord => recordOf(recordOf(result).meta);
