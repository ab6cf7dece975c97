// The phone's key-value store in a folder, which can be made to refuse as a full phone does.
import { mkdirSync } from "node:fs";
import { openSlotFiles } from "../../node/fdFile.ts";
import { SlotFileKv } from "../../src/coreHost/slotFileKv.ts";

export class PhoneStore {
  isFull = false;
  private readonly slots: ReturnType<typeof openSlotFiles>;
  private readonly kv: SlotFileKv;

  constructor(folder: string) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.slots = openSlotFiles(folder);
    this.kv = new SlotFileKv(this.slots.files);
  }

  get(key: string): string | null {
    return this.kv.get(key) ?? null;
  }

  /** Answers whether the value is safe. */
  put(key: string, value: string | null): boolean {
    return !this.isFull && this.kv.put(key, value);
  }

  close(): void {
    this.slots.close();
  }
}
