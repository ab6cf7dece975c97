// Areas of the chart that the user keeps for use without a network.
import type { AreaProgress } from "../src/data/blocks/blockChannel.ts";
import type { Bbox } from "../src/geo.ts";
import { fixed, t } from "../src/i18n/index.ts";
import type { BlocksCommand } from "../src/watch/coreBlocks/coreBlocks.ts";
import { type BlockClient, blockClient } from "./blocks/blockClient.ts";
import { Listeners } from "./listeners.ts";

export interface SavedArea {
  readonly id: string;
  readonly bbox: Bbox;
  /** Nothing until the host of the blocks has planned it. */
  readonly progress?: AreaProgress;
  /** Why it is not whole, in words. */
  readonly failed?: string;
}

export interface SavedAreasOptions {
  readonly client?: BlockClient;
  /** The watch core keeps what its own judgements need of each area. */
  readonly command: (command: BlocksCommand) => void;
  readonly estimate?: () => Promise<StorageEstimate>;
  /** Asks the browser not to clear the page's data when its disk runs short. Only pages can. */
  readonly persist?: () => Promise<unknown>;
}

export class SavedAreas {
  /** Some area changed: `list` tells. */
  readonly changed = new Listeners<void>();
  private readonly client: BlockClient;
  private readonly command: (command: BlocksCommand) => void;
  private readonly estimate: () => Promise<StorageEstimate>;
  private readonly persist: () => Promise<unknown>;
  private readonly ends: readonly (() => void)[];
  private readonly progress: Map<string, AreaProgress>;
  /** Areas given up for want of room, or because the device would not keep them, with the words for it. */
  private readonly refused = new Map<string, SavedArea>();
  /** Those whose room is still to be checked. */
  private readonly unchecked = new Set<string>();
  /** Those that the core was told of since this page began. */
  private readonly told = new Set<string>();

  constructor({ client = blockClient(), command, ...device }: SavedAreasOptions) {
    this.client = client;
    this.progress = new Map(client.areaProgress);
    this.command = command;
    this.estimate = device.estimate ?? (() => navigator.storage.estimate());
    this.persist = device.persist ?? (async () => false);
    this.ends = [
      client.areas.add(({ id, progress }) => void this.heard(id, progress)),
      client.pinsChanged.add(() => this.tellCore()),
    ];
    this.tellCore();
  }

  close(): void {
    for (const end of this.ends) end();
  }

  get list(): readonly SavedArea[] {
    const held = this.client.pins.flatMap(({ id, bbox }): SavedArea[] => {
      if (!bbox) return [];
      const progress = this.progress.get(id);
      const failed = progress?.failed && failureWords(progress.failed);
      return [{ id, bbox, ...(progress && { progress }), ...(failed && { failed }) }];
    });
    return [...held, ...[...this.refused.values()].filter(({ id }) => !held.some((area) => area.id === id))];
  }

  /** Saves an area, moves it to another box, or tries a failed one again. */
  save(id: string, bbox: Bbox): void {
    this.refused.delete(id);
    this.progress.delete(id);
    this.unchecked.add(id);
    void this.persist().catch(() => false);
    this.client.send({ t: "pin-area", id, bbox });
    this.told.add(id);
    this.command({ type: "land.prefetch", id, bbox });
    this.changed.tell();
  }

  remove(id: string): void {
    this.refused.delete(id);
    this.drop(id);
    this.changed.tell();
  }

  private drop(id: string): void {
    this.progress.delete(id);
    this.unchecked.delete(id);
    this.told.delete(id);
    this.client.send({ t: "unpin", id });
    this.command({ type: "land.forget", id });
  }

  private tellCore(): void {
    for (const { id, bbox } of this.client.pins) {
      if (!bbox || this.told.has(id)) continue;
      this.told.add(id);
      this.command({ type: "land.prefetch", id, bbox });
    }
    this.changed.tell();
  }

  private async heard(id: string, progress: AreaProgress): Promise<void> {
    this.progress.set(id, progress);
    if (progress.isUnkept) this.giveUp(id, t("compute.save.notStored"));
    // Only a plan tells what an area needs.
    if (progress.total > 0 && this.unchecked.delete(id)) await this.checkRoom(id, progress);
    this.changed.tell();
  }

  private async checkRoom(id: string, { totalBytes, heldBytes }: AreaProgress): Promise<void> {
    const { quota, usage = 0 } = await this.estimate().catch((): StorageEstimate => ({}));
    const need = totalBytes - heldBytes;
    const free = quota === undefined ? Number.POSITIVE_INFINITY : Math.max(0, quota - usage);
    if (need <= free) return;
    this.giveUp(id, t("data.save.shortfall", { need: sizeWords(need), free: sizeWords(free) }));
  }

  private giveUp(id: string, failed: string): void {
    const bbox = this.client.pins.find((pin) => pin.id === id)?.bbox;
    if (!bbox) return;
    this.refused.set(id, { id, bbox, failed });
    this.drop(id);
  }
}

function failureWords({ reason }: NonNullable<AreaProgress["failed"]>): string {
  if (reason === "full") return t("data.save.outOfStorage");
  return t("data.failedWhy", { what: t("chart.save.chartCouldNot"), why: t(`data.reason.${reason}`) });
}

export function sizeWords(bytes: number): string {
  return bytes < 1e9 ? `${Math.ceil(bytes / 1e6)} MB` : `${fixed(bytes / 1e9, 1)} GB`;
}
