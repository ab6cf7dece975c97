// Offers to put this device aboard the boat that another device of the account has just gone aboard.
import { isRecord, parseJson, recordsOf } from "../../../../src/json.ts";
import type { KeptTexts } from "../../../../src/settings/keptTexts.ts";
import type { AccountChanges } from "../../../../src/watch/crew/account/accountInbox.ts";
import { DEVICE_ID } from "../../../../src/watch/crew/sealing/deviceKeys.ts";
import type { CallBackend } from "../../../backend/backendCall.ts";
import { diaryRow } from "../../../diagnostics/diary.ts";

const KEY = "quillomarn:join-offer";

interface Seat {
  readonly vessel: string;
  readonly device: string;
  readonly deviceName: string;
}

export interface JoinOffer extends Seat {
  readonly vesselName: string;
}

interface OfferRecord {
  readonly account: string;
  /** The seats of the account's other devices when they were last read. */
  readonly seen: readonly string[];
  readonly offer: Seat | null;
}

export interface JoinOfferHost {
  readonly call: CallBackend;
  readonly texts: KeptTexts;
  readonly changed: () => void;
  /** The vessel that this device is aboard, or empty; null while nobody knows. */
  readonly on: () => string | null;
  /** This device's id in every crew. */
  readonly selfId: () => string;
  /** The name of a vessel of the account; null for any other. */
  readonly vesselName: (id: string) => string | null;
}

/** As the backend names the stream of a device's boat. */
const seatKey = ({ vessel, device }: Pick<Seat, "vessel" | "device">): string => `${vessel}:${device}`;

export class CrewJoinOffer {
  private readonly host: JoinOfferHost;
  private account: string | null = null;
  private record: OfferRecord | null = null;
  private inboxSeen: AccountChanges | null = null;
  private reading: Promise<void> | null = null;
  private isOwed = false;

  constructor(host: JoinOfferHost) {
    this.host = host;
  }

  setAccount(account: string | null): void {
    if (account === this.account) return;
    this.account = account;
    this.inboxSeen = null;
    const kept = parseJson(this.host.texts.getItem(KEY));
    this.record = isRecord(kept) && account !== null && kept.account === account ? readRecord(kept, account) : null;
    this.host.changed();
  }

  /** Null while there is none to show. */
  get offer(): JoinOffer | null {
    const seat = this.record?.offer;
    const on = this.host.on();
    if (!seat || on === null || on === seat.vessel) return null;
    const vesselName = this.host.vesselName(seat.vessel);
    return vesselName === null ? null : { ...seat, vesselName };
  }

  /** Other devices of the account are aboard that vessel, as far as was last heard. */
  hasOthersOn(vessel: string): boolean {
    return this.record?.seen.some((key) => key.startsWith(`${vessel}:`)) ?? false;
  }

  inbox(changes: AccountChanges): void {
    if (this.account === null || changes.account !== this.account || changes === this.inboxSeen) return;
    const isNewLink = changes.generation !== this.inboxSeen?.generation;
    this.inboxSeen = changes;
    const self = this.host.selfId();
    const isNewSeat = changes.frames.some(
      (frame) =>
        isRecord(frame) &&
        frame.family === "boat" &&
        typeof frame.stream === "string" &&
        !frame.stream.endsWith(`:${self}`) &&
        !this.record?.seen.includes(frame.stream),
    );
    if ((isNewLink && changes.joined) || isNewSeat) this.read();
  }

  /** This device went aboard somewhere, or left. */
  crewChanged(): void {
    if (this.record?.offer && this.host.on() === this.record.offer.vessel) this.drop("aboard");
  }

  notNow(): void {
    this.drop("not-now");
  }

  take(): JoinOffer | null {
    const { offer } = this;
    if (offer) this.drop("join");
    return offer;
  }

  /** Nobody tells when another device leaves. */
  read(): void {
    if (this.reading) {
      this.isOwed = true;
      return;
    }
    this.reading = this.readSeats().finally(() => {
      this.reading = null;
      if (!this.isOwed) return;
      this.isOwed = false;
      this.read();
    });
  }

  private async readSeats(): Promise<void> {
    const { account } = this;
    const { data, problem } = await this.host.call("my_seats", {});
    if (problem || account === null || account !== this.account) return;
    const seats = recordsOf(data).flatMap(({ vessel, device, device_name: name }): Seat[] =>
      typeof vessel === "string" && typeof device === "string"
        ? [{ vessel, device, deviceName: typeof name === "string" ? name : "" }]
        : [],
    );
    this.apply(account, seats);
  }

  private apply(account: string, seats: readonly Seat[]): void {
    const { record } = this;
    const [self, on] = [this.host.selfId(), this.host.on()];
    const own = new Set(seats.filter(({ device }) => device === self).map(({ vessel }) => vessel));
    const others = seats.filter(({ device }) => device !== self && DEVICE_ID.test(device));
    const isFree = ({ vessel }: Seat) => vessel !== on && !own.has(vessel);
    const kept = others.find((seat) => record?.offer && seatKey(seat) === seatKey(record.offer) && isFree(seat));
    // Who is aboard already at the first read has been there for long.
    const fresh = record ? others.filter((seat) => isFree(seat) && !record.seen.includes(seatKey(seat))) : [];
    const offer = fresh.at(-1) ?? kept ?? null;
    if (offer && offer !== kept) diaryRow("crew-join-offer", "web-ui", { ...offer, self });
    this.keep({ account, seen: others.map(seatKey), offer });
  }

  private drop(end: string): void {
    const { record } = this;
    if (!record?.offer) return;
    diaryRow("crew-join-offer", "web-ui", { ...record.offer, self: this.host.selfId(), end });
    this.keep({ ...record, offer: null });
  }

  private keep(record: OfferRecord): void {
    const isSame = JSON.stringify(record.offer) === JSON.stringify(this.record?.offer ?? null);
    this.record = record;
    try {
      this.host.texts.setItem(KEY, JSON.stringify(record));
    } catch {
      // A full store: what is in memory counts.
    }
    if (!isSame) this.host.changed();
  }
}

function readRecord({ seen, offer }: { readonly [field: string]: unknown }, account: string): OfferRecord | null {
  if (!Array.isArray(seen)) return null;
  const isSeat =
    isRecord(offer) && [offer.vessel, offer.device, offer.deviceName].every((text) => typeof text === "string");
  return {
    account,
    seen: seen.filter((key) => typeof key === "string"),
    offer: isSeat ? (offer as unknown as Seat) : null,
  };
}
