// This device's self record, its key pair and its frame numbers, stored before they are used.
import { fromB64url } from "../../../bytes.ts";
import { t } from "../../../i18n/index.ts";
import { isRecord, parseJson } from "../../../json.ts";
import type { CrewStepContext } from "../../context.ts";
import { isCount } from "../document/hlc.ts";
import {
  DEVICE_ID_BYTES,
  type DeviceKeyPair,
  deviceIdFrom,
  deviceTag,
  newDeviceKeyPair,
  parseDeviceKeyPair,
} from "../sealing/deviceKeys.ts";
import type { FrameLedger, HighWaters } from "../sealing/frameChannel.ts";
import { CREW_KV } from "../storeKeys.ts";
import { newSelf, parseSelf, type SelfRecord } from "./selfRecord.ts";

/** Frame numbers reserved with one write. */
const SEQ_BLOCK = 1000;
/** Devices of which the last frame number is kept. */
const HIGH_WATERS_KEPT = 64;
/** With the channel of the key that it spoke under; earlier builds stored none. */
const DEVICE_TAG_OF_MEMBER = /^[0-9a-f]{12}\.[0-9a-f]{16}(\.[0-9a-f]{32})?$/;

/** Outlives every crew. */
export class Vault implements FrameLedger {
  readonly dev: string;
  private record: SelfRecord;
  private readonly device: DeviceKeyPair;
  private taken: HighWaters;
  /** The numbers of the open block that are still free; none while `nextSeq` is past `blockEnd`. */
  private nextSeq = 1;
  private blockEnd = 0;
  /** Texts that the store refused, by their keys. */
  private readonly unsaved = new Map<string, string>();

  /**
   * Makes what is missing. A store that throws has not answered: the throw goes on, since whoever took its silence for a
   * new device would write a new identity over the old one.
   */
  constructor(c: CrewStepContext) {
    const self = parseSelf(parseJson(c.kvGet(CREW_KV.self)));
    const device = parseDeviceKeyPair(parseJson(c.kvGet(CREW_KV.device)));
    this.taken = parseHighWaters(parseJson(c.kvGet(CREW_KV.highWaters)));
    this.record = self ?? newSelf(deviceIdFrom(c.rand(DEVICE_ID_BYTES)));
    this.device = device ?? newDeviceKeyPair((count) => c.rand(count));
    this.dev = deviceTag(this.device.pub);
    if (!self) this.saveSelf(c);
    if (!device) this.put(c, CREW_KV.device, JSON.stringify(this.device));
  }

  get selfId(): string {
    return this.record.id;
  }

  get self(): SelfRecord {
    return this.record;
  }

  /** Base64url. */
  get devicePub(): string {
    return this.device.pub;
  }

  get devicePriv(): Uint8Array {
    return fromB64url(this.device.priv);
  }

  /** That something could not be stored, in words; null while all is. */
  get problem(): string | null {
    return this.unsaved.size > 0 ? t("crewCore.problem.saveCrew") : null;
  }

  /** Answers whether anything changed. */
  update(c: CrewStepContext, changes: Partial<SelfRecord>): boolean {
    const changed = { ...this.record, ...changes };
    if (JSON.stringify(changed) === JSON.stringify(this.record)) return false;
    this.record = changed;
    this.saveSelf(c);
    return true;
  }

  takeSeq(c: CrewStepContext): number {
    if (this.nextSeq > this.blockEnd) {
      const first = this.record.seq + 1;
      this.record = { ...this.record, seq: first + SEQ_BLOCK - 1 };
      // Nobody knows whether a refused write is read after a restart, so its numbers are given up.
      if (!this.saveSelf(c)) return 0;
      this.nextSeq = first;
      this.blockEnd = this.record.seq;
    }
    this.nextSeq += 1;
    return this.nextSeq - 1;
  }

  get highWaters(): HighWaters {
    return this.taken;
  }

  saveHighWaters(c: CrewStepContext, highWaters: HighWaters): void {
    this.taken = highWaters;
    this.put(c, CREW_KV.highWaters, JSON.stringify(highWaters));
  }

  private saveSelf(c: CrewStepContext): boolean {
    return this.put(c, CREW_KV.self, JSON.stringify(this.record));
  }

  /** With whatever was refused before. Answers whether the store has this text now. */
  private put(c: CrewStepContext, key: string, text: string): boolean {
    this.unsaved.set(key, text);
    for (const [unsavedKey, unsavedText] of this.unsaved) {
      if (c.kvPut(unsavedKey, unsavedText)) this.unsaved.delete(unsavedKey);
      else c.log("crew-vault", { action: "save-failed", key: unsavedKey });
    }
    return !this.unsaved.has(key);
  }
}

/** The last ones as they are stored; what is malformed is left out. */
export function parseHighWaters(value: unknown): HighWaters {
  const entries = isRecord(value) ? Object.entries(value).slice(-HIGH_WATERS_KEPT) : [];
  return Object.fromEntries(
    entries.filter((entry): entry is [string, number] => {
      const [device, seq] = entry;
      return DEVICE_TAG_OF_MEMBER.test(device) && isCount(seq) && seq > 0;
    }),
  );
}
