// A disk with a store's files that fails, fills up and loses its power when a test says so.
import type { SlotFile } from "../../src/coreHost/slotRecord.ts";
import type { SeededRandom } from "./seededRandom.ts";

/** What a disk writes whole or not at all. */
const SECTOR_BYTES = 512;

export class MadeDisk {
  roomBytes = Number.POSITIVE_INFINITY;
  /** Called before each operation that changes a file: throwing makes it fail. */
  before: (operation: "write" | "truncate" | "flush") => void = () => {};
  readonly files = [new MadeSlotFile(this), new MadeSlotFile(this)] as const;
  /** With the room that is kept for when it is full. */
  readonly allFiles = [...this.files, new MadeSlotFile(this)] as const;

  /** Of what was not flushed, any sectors and lengths may have reached the disk. */
  losePower(random: SeededRandom): void {
    for (const file of this.allFiles) file.losePower(random);
  }

  roomFor(file: MadeSlotFile, length: number): number {
    const others = this.allFiles.reduce((sum, other) => sum + (other === file ? 0 : other.getSize()), 0);
    return Math.min(length, Math.max(file.getSize(), this.roomBytes - others));
  }
}

export class MadeSlotFile implements SlotFile {
  bytes = new Uint8Array();
  private flushed = this.bytes;
  private readonly disk: MadeDisk;

  constructor(disk: MadeDisk) {
    this.disk = disk;
  }

  getSize(): number {
    return this.bytes.length;
  }

  read(buffer: Uint8Array, at: number): number {
    const read = this.bytes.subarray(at, at + buffer.length);
    buffer.set(read);
    return read.length;
  }

  write(bytes: Uint8Array, at: number): number {
    this.disk.before("write");
    const end = this.disk.roomFor(this, at + bytes.length);
    const written = bytes.subarray(0, Math.max(0, end - at));
    this.resize(Math.max(this.bytes.length, at + written.length));
    this.bytes.set(written, at);
    return written.length;
  }

  truncate(length: number): void {
    this.disk.before("truncate");
    this.resize(length);
  }

  flush(): void {
    this.disk.before("flush");
    this.flushed = this.bytes.slice();
  }

  losePower(random: SeededRandom): void {
    const { bytes, flushed } = this;
    const kept = new Uint8Array(random.chance(0.5) ? bytes.length : flushed.length);
    for (let at = 0; at < kept.length; at += SECTOR_BYTES) {
      const from = random.chance(0.5) ? bytes : flushed;
      kept.set(from.subarray(at, Math.min(at + SECTOR_BYTES, kept.length)), at);
    }
    this.bytes = kept;
    this.flushed = kept.slice();
  }

  private resize(length: number): void {
    const resized = new Uint8Array(length);
    resized.set(this.bytes.subarray(0, length));
    this.bytes = resized;
  }
}
