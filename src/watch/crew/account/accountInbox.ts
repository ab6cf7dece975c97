// What changed in the account, on its way to the page.
import { isRecord, recordOf } from "../../../json.ts";

export interface AccountChanges {
  /** The account's id; empty while signed out. */
  readonly account: string;
  /** The live topic is joined: changes come by themselves. */
  readonly joined: boolean;
  /** Grows with each change of the two above: something may have been missed. */
  readonly generation: number;
  /** The changes that came since, unread. */
  readonly frames: readonly unknown[];
}

const FRAMES_KEPT = 64;
const BYTES_KEPT = 65_536;

/** Each change is handed on once. What is dropped for want of room is missing in the cursors of the others. */
export class AccountInbox {
  private state: AccountChanges = { account: "", joined: false, generation: 0, frames: [] };
  /** Of each frame. */
  private bytes: readonly number[] = [];
  private handedOn: AccountChanges | null = null;

  /** The state for this account. With another one the old one's changes are forgotten. */
  view(account: string, joined: boolean): AccountChanges {
    const { state } = this;
    if (account === state.account && joined === state.joined) return state;
    const isSame = account === state.account;
    const generation = state.generation + 1;
    if (!isSame) this.bytes = [];
    this.state = { account, joined, generation, frames: isSame ? state.frames : [] };
    return this.state;
  }

  /** `bytes`: of the message that brought it. */
  receive(payload: unknown, bytes: number): void {
    if (!isDelta(payload)) return;
    let frames = [...this.state.frames, payload];
    let sizes = [...this.bytes, bytes];
    while (frames.length > FRAMES_KEPT || (frames.length > 0 && sum(sizes) > BYTES_KEPT)) {
      frames = frames.slice(1);
      sizes = sizes.slice(1);
    }
    this.state = { ...this.state, frames };
    this.bytes = sizes;
  }

  /** Once after each change. */
  take(): AccountChanges | null {
    const { state } = this;
    if (state === this.handedOn) return null;
    if (state.frames.length > 0) {
      this.state = { ...state, frames: [] };
      this.bytes = [];
    }
    this.handedOn = this.state;
    return state;
  }
}

/**
 * One that stands for two that are handed on together: whoever hears the later one alone would never learn of the changes in
 * the earlier one. Of each stream the latest change tells all.
 */
export function joinChanges(earlier: AccountChanges, later: AccountChanges): AccountChanges {
  if (earlier === later || earlier.account !== later.account || earlier.frames.length === 0) return later;
  const frames = new Map<string, unknown>();
  for (const frame of [...earlier.frames, ...later.frames]) {
    const { family, stream } = recordOf(frame);
    const key = JSON.stringify([family, stream]);
    frames.delete(key);
    frames.set(key, frame);
  }
  return { ...later, frames: [...frames.values()].slice(-FRAMES_KEPT) };
}

const sum = (sizes: readonly number[]): number => sizes.reduce((total, size) => total + size, 0);

function isDelta(payload: unknown): boolean {
  if (!isRecord(payload) || payload.v !== 1) return false;
  const { cursor } = payload;
  if (!Number.isSafeInteger(cursor) || Number(cursor) < 0) return false;
  return [payload.family, payload.stream, payload.epoch].every((text) => typeof text === "string");
}
