// Keeps the account's vessels and their settings the same on all its devices.
import { cleanName } from "../../../src/deviceNames.ts";
import { type MessageKey, t, wordsOf } from "../../../src/i18n/index.ts";
import { asText, isRecord, recordOf } from "../../../src/json.ts";
import { syncedParams } from "../../../src/settings/settingsRecord.ts";
import type { BoatAnswer } from "../../../src/settings/vessels/accountBoats.ts";
import { type AccountBoat, EDIT_KEYS, type EditValues } from "../../../src/settings/vessels/vessel.ts";
import type { VesselRow } from "../../../src/settings/vessels/vesselRows.ts";
import type { VesselStore } from "../../../src/settings/vessels/vesselStore.ts";
import { mergePulledRows } from "../../../src/sync/recordMerge.ts";
import { answeredRows, SyncError } from "../../../storage/sync/recordPull.ts";
import { RecordSync } from "../../../storage/sync/recordSync.ts";
import { notTaken } from "../../backend/backendCall.ts";
import type { BackendAnswer, BackendClient } from "../../backend/backendClient.ts";
import type { Outcome } from "../outcome.ts";
import { VESSEL_RECORDS } from "./vesselRecords.ts";

const NOT_HANDED_OVER: ReadonlyMap<string, MessageKey> = new Map([
  ["not_owner", "social.vessel.onlyOwnerTransfers"],
  ["no_account", "social.vessel.noAccount"],
  ["owns_already", "social.vessel.alreadyOwns"],
  ["day_limit", "social.vessel.dayLimit"],
]);

export interface BoatSettingsSyncOptions {
  readonly vessels: VesselStore;
  readonly client: Pick<BackendClient, "rpc" | "select" | "insert">;
  readonly online: () => boolean;
  /** No anchor is down, and no alarm goes by the settings of the vessel in use. */
  readonly mayChangeActive: () => boolean;
  /** Gives back the seats on boats that this device has left: while it holds one, its boat can't leave the account. */
  readonly releaseSeats: () => Promise<void>;
  /** One of the account's boats is another's now, or nobody's. */
  readonly boatLeft: (id: string) => void;
  readonly pushDelayMs?: number;
}

export class BoatSettingsSync {
  private readonly options: BoatSettingsSyncOptions;
  private readonly sync: RecordSync<VesselRow>;
  private account: string | null = null;

  constructor(options: BoatSettingsSyncOptions) {
    this.options = options;
    const { vessels, client, online, pushDelayMs } = options;
    this.sync = new RecordSync<VesselRow>(VESSEL_RECORDS, {
      ...{ client, online },
      store: {
        transact: (change) => {
          // What waited until its vessel was no longer in use is settled first.
          if (this.account !== null) vessels.mergeBoats(this.account, [], options.mayChangeActive());
          return vessels.transact(change);
        },
      },
      beforePush: (account) => this.syncSettings(account),
      afterPull: (account) => this.syncSettings(account),
      needsBefore: ({ id, removed }) => !removed && !vessels.boatKnown(id),
      ...(pushDelayMs !== undefined && { pushDelayMs }),
    });
    vessels.onAccountChange(() => this.sync.changed());
  }

  setAccount(account: string | null): void {
    if (account === this.account) return;
    this.account = account;
    this.options.vessels.setAccount(account);
    if (account === null) this.sync.stop();
    else this.sync.start(account);
  }

  /** Another device may have changed something, or a change that waited may be taken now. */
  heard(): void {
    this.sync.changed();
  }

  /** Resolves when the pass ends, whatever came of it. */
  syncNow(): Promise<void> {
    return this.account === null ? Promise.resolve() : this.sync.syncNow();
  }

  /** What already stands against taking her off the account; null: nothing that this device knows of. */
  removeRefusal(id: string): string | null {
    const { vessels, online, mayChangeActive } = this.options;
    if (vessels.crewHolds(id)) return t("account.vessel.inUse");
    if (this.account === null) return t("account.vessel.signIn");
    if (!online()) return t("account.vessel.offline");
    return vessels.active?.id === id && !mayChangeActive() ? t("account.vessel.watch") : null;
  }

  /** Takes her off the account, and so off all its devices. */
  async remove(id: string): Promise<Outcome> {
    try {
      const refusal = await this.tryRemove(id);
      return refusal === null ? { ok: true } : { ok: false, message: refusal };
    } catch (error) {
      console.warn("vessel not removed:", error);
      return { ok: false, message: t("account.vessel.failedConnection") };
    }
  }

  /** Gives her to another account, named by its email or id. She leaves this one's devices. */
  async handOver(id: string, to: string): Promise<Outcome> {
    const { vessels, client } = this.options;
    const bound = await this.whyStays(id, this.account);
    if (bound !== null) return { ok: false, message: bound };
    const answer = await client.rpc("vessel_hand_over", { p_vessel: id, p_to: to });
    const error = answer.error ?? notTaken(answer);
    if (error)
      return { ok: false, message: wordsOf(NOT_HANDED_OVER.get(error.hint ?? "") ?? "social.vessel.transferFailed") };
    this.options.boatLeft(id);
    vessels.stopUsing(id);
    // The backend has taken her off the account.
    await this.sync.syncNow();
    return { ok: true };
  }

  /** Why she can't leave the account now; null: she can, and the account knows all that this device does. */
  private async whyStays(id: string, account: string | null): Promise<string | null> {
    const refusal = this.removeRefusal(id);
    if (refusal !== null) return refusal;
    await Promise.all([this.sync.sendAll(), this.options.releaseSeats()]);
    if (account !== this.account) return t("account.vessel.accountChanged");
    if (this.sync.status !== "synced") return t("account.vessel.notSynced");
    return this.options.vessels.crewHolds(id) ? t("account.vessel.inUse") : null;
  }

  /** Answers why it did not happen. */
  private async tryRemove(id: string): Promise<string | null> {
    const { vessels, client } = this.options;
    const { account } = this;
    const bound = await this.whyStays(id, account);
    if (bound !== null || account === null) return bound;
    const { data, error } = await client.rpc("delete_account_vessel", { p_vessel: id });
    if (error) return t(error.isTransport ? "account.vessel.failedConnection" : "account.vessel.failed");
    const { reason, updated_at } = recordOf(data);
    if (reason === "in-use") return t("account.vessel.inUse");
    if (reason === "watch") return t("account.vessel.watch");
    const updatedAt = Date.parse(asText(updated_at) ?? "");
    if (Number.isNaN(updatedAt)) return t("account.vessel.failed");
    this.options.boatLeft(id);
    if (account !== this.account) return t("account.vessel.accountChanged");
    vessels.stopUsing(id);
    const gone = VESSEL_RECORDS.fromRow({ id, updated_at, removed: true, archived: false });
    await vessels.transact((rows) => ({
      ...mergePulledRows(VESSEL_RECORDS, rows, gone ? [gone] : [], account).change,
      result: undefined,
    }));
    return vessels.get(id) && !vessels.leaveToOthers(id, account) ? t("account.vessel.inUse") : null;
  }

  private async syncSettings(account: string): Promise<void> {
    await this.readSettings(account);
    const { vessels, client, mayChangeActive } = this.options;
    let isRefused = false;
    for (const edit of vessels.boatEditsToSend(account)) {
      const { id: p_vessel, base: p_base, values: p_values } = edit;
      const answer = answerOf(
        this.checked(account, "edit", await client.rpc("set_boat_settings", { p_vessel, p_base, p_values })),
      );
      isRefused ||= answer.status === "refused";
      vessels.boatEditAnswered(account, edit, answer, mayChangeActive());
    }
    // The account's own values take the place of the refused ones.
    if (isRefused) await this.readSettings(account);
  }

  private async readSettings(account: string): Promise<void> {
    const { vessels, client, mayChangeActive } = this.options;
    const p_vessels = [...vessels.keptRows().keys()];
    const answer = await client.rpc("my_boat_settings", { p_vessels });
    this.checked(account, "boats", answer);
    const rows = answeredRows(answer, "boats");
    // What the account knows nothing of is offered to it.
    vessels.mergeBoats(account, rows.flatMap(boatOf), mayChangeActive(), true);
    vessels.replaceGone(rows.flatMap(goneOf), mayChangeActive());
  }

  private checked(account: string, stage: string, { data, error }: BackendAnswer): unknown {
    if (account !== this.account) throw new Error("sync stopped");
    if (error) throw new SyncError(stage, error.status || 500, error.code);
    return data;
  }
}

function boatOf(row: unknown): AccountBoat[] {
  if (!isRecord(row) || typeof row.vessel_id !== "string" || row.vessel_id === "" || row.gone === true) return [];
  const { vessel_id: id, name, settings, settings_at, editable } = row;
  const boat = { id, name: cleanName(name), settings: syncedParams(settings) };
  return [{ ...boat, at: asText(settings_at), editable: editable === true }];
}

const goneOf = (row: unknown): string[] =>
  isRecord(row) && row.gone === true && typeof row.vessel_id === "string" ? [row.vessel_id] : [];

function answerOf(data: unknown): BoatAnswer {
  const { status, name, settings, settings_at, was, moved } = recordOf(data);
  const at = asText(settings_at);
  if (status === "refused") return { status };
  if (status !== "ok" || at === null) throw new SyncError("edit", 500, "no answer");
  const before = recordOf(was);
  const values = EDIT_KEYS.flatMap((key) => {
    const value = before[key];
    return typeof value === "string" || typeof value === "number" || value === null ? [[key, value]] : [];
  });
  return {
    ...{ status: "accepted", name: cleanName(name), settings: syncedParams(settings), at },
    ...{ moved: moved === true, was: Object.fromEntries(values) as EditValues },
  };
}
