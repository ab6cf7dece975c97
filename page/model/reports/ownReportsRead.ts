// The reports that the screens show: what the server told and what the device holds, read again when either changes.
import { LatestRead } from "../../../src/latestRead.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { AccountStore } from "../account/accountStore.ts";
import { mergedReports, type OwnReport, readToldReports, type ToldReport } from "./ownReports.ts";
import type { ProblemReport } from "./problemReport.ts";
import type { ReportStore } from "./reportStore.ts";

/**
 * Joins two separate reads, the server's and the device's, into one list for the account of the
 * moment. Both reads tell the same listeners; nothing is read until read() is called.
 */
export class OwnReportsRead {
  private readonly account: Pick<AccountStore, "snapshot">;
  private readonly store: Pick<ReportStore, "list">;
  private readonly changes = new Listeners<void>();
  private readonly told = new LatestRead<readonly ToldReport[]>(() => this.changes.tell());
  private readonly saved = new LatestRead<readonly ProblemReport[]>(() => this.changes.tell());
  /**
   * The account that the told list belongs to, and the one by which saved reports are filtered.
   */
  private owner: string | null = null;
  isServerFailed = false;

  constructor(account: AccountStore, store: ReportStore) {
    this.account = account;
    this.store = store;
    account.subscribe(() => this.take());
    store.onChange(() => {
      // Only where somebody looks, or looked: the list is read when it is opened.
      if (this.saved.value) void this.readSaved();
    });
    // Takes up an account that was signed in before this was made.
    this.take();
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  /**
   * Merged anew at every access, so two accesses give different arrays even when nothing has
   * changed.
   */
  get all(): readonly OwnReport[] {
    return mergedReports(this.told.value ?? [], this.saved.value ?? [], this.owner);
  }

  find(id: string): OwnReport | null {
    return this.all.find((one) => one.id === id) ?? null;
  }

  /**
   * A repeated read of the server does not count while an earlier answer can be shown.
   */
  get isReading(): boolean {
    return this.saved.state === "reading" || (this.told.busy && !this.told.value);
  }

  get savedFailure(): unknown {
    return this.saved.state === "failed" ? this.saved.failure : null;
  }

  get toldCount(): number {
    return this.told.value?.length ?? 0;
  }

  /**
   * The device is read also when nobody is signed in; the server only for an account.
   */
  read(): void {
    void this.readSaved();
    if (this.owner !== null) void this.readTold();
  }

  private readSaved(): Promise<boolean> {
    return this.saved.read(() => this.store.list());
  }

  private async readTold(): Promise<void> {
    const isRead = await this.told.read(() => readToldReports());
    // A read that did not succeed but left no failure is not held against the server. The flag is
    // set after the read has ended, so the listeners are told once more.
    this.isServerFailed = !isRead && this.told.failure !== undefined;
    this.changes.tell();
  }

  private take(): void {
    const now = this.account.snapshot.user?.id ?? null;
    // Other changes of the same account keep what was told.
    if (now === this.owner) return;
    this.owner = now;
    this.isServerFailed = false;
    // The told list goes because it is the former account's. The saved one may stay, since it is
    // filtered by owner at each access. No new read starts here.
    this.told.forget();
  }
}
