// The account's plans.
import { type Plan, parsePlan } from "../../../src/route/planRecord.ts";
import type { SyncBackend } from "../../../storage/sync/recordPull.ts";
import { openSyncedRecordDb, type SyncedRecordStore } from "../../../storage/sync/syncedRecordDb.ts";
import { AccountRecords, type OwnRecordKind } from "../records/accountRecords.ts";
import { storedRow } from "../records/storedRow.ts";
import { PLAN_RECORDS, type PlanRow } from "./planRows.ts";

export interface PlanStoreOptions {
  readonly client: SyncBackend;
  readonly online?: () => boolean;
  readonly store?: SyncedRecordStore<PlanRow>;
  readonly pushDelayMs?: number;
}

const PLANS: OwnRecordKind<Plan> = {
  synced: PLAN_RECORDS,
  parse: parsePlan,
  itemOf: ({ id, name, graph, notes, source, createdAt, updatedAt }) => ({
    ...{ id, name, graph, notes, source, createdAt, updatedAt },
  }),
};

export const openPlanDb = (database = "quillomarn-plans"): SyncedRecordStore<PlanRow> =>
  openSyncedRecordDb<PlanRow>({ database, version: 1, normalize: (value) => storedRow(value, parsePlan) });

export class PlanStore extends AccountRecords<Plan> {
  /** One for looking at the screens. It stands in no list and is never stored. */
  private fixture: Plan | null = null;

  constructor({ store = openPlanDb(), ...options }: PlanStoreOptions) {
    super(PLANS, { store, ...options });
  }

  /** In the order in which they were made. A plan that did not change stays the same object. */
  get plans(): readonly Plan[] {
    return this.items;
  }

  plan(id: string): Plan | undefined {
    return this.fixture?.id === id ? this.fixture : this.item(id);
  }

  setFixture(plan: Plan | null): void {
    if (plan === this.fixture) return;
    this.fixture = plan;
    this.changes.tell();
  }

  override put(given: Plan): Plan | undefined {
    if (given.id !== this.fixture?.id) return super.put(given);
    const plan = parsePlan(given);
    if (plan) this.setFixture(plan);
    return plan;
  }
}
