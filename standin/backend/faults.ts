// Makes calls fail on purpose, to see how the application takes it.
import { Refusal } from "./refusal.ts";

/** How a call fails: it is refused, gets no answer, is done without an answer, or is answered with something absurd. */
export const FAULT_KINDS = ["refuse", "stall", "lose", "nonsense"] as const;
export type FaultKind = (typeof FAULT_KINDS)[number];

export interface Fault {
  readonly kind: FaultKind;
  /** How many requests it meets: 1 when none is given. */
  readonly times?: number;
  /** Of a refusal. */
  readonly refusal?: Refusal;
  /** Instead of the usual nonsense. */
  readonly answer?: unknown;
}

const REFUSAL = new Refusal(503, "57P03", "Refused on purpose");
const NONSENSE = { data: [[null, -1], "…"], ok: "maybe" };

export class Faults {
  private readonly planned = new Map<string, Fault>();

  /**
   * `call`: a procedure's, table's or bucket's name, or what follows /auth/v1/ with "auth/" before it; "*" for any call.
   * A later fault of the same call takes the place of the first.
   */
  set(call: string, fault: Fault): void {
    this.planned.set(call, fault);
  }

  clear(): void {
    this.planned.clear();
  }

  /** The one that this request meets. */
  take(call: string): Fault | undefined {
    const name = this.planned.has(call) ? call : "*";
    const fault = this.planned.get(name);
    if (!fault) return undefined;
    const left = (fault.times ?? 1) - 1;
    if (left > 0) this.planned.set(name, { ...fault, times: left });
    else this.planned.delete(name);
    return fault;
  }

  /** "fail place_add lose 3", as typed in a terminal; "fail off" ends them all. */
  command([call, kind = "refuse", times = "1"]: readonly string[]): string {
    if (call === "off") {
      this.clear();
      return "Every call works again.";
    }
    const known = FAULT_KINDS.find((one) => one === kind);
    const count = Number(times);
    if (!call || !known || !Number.isSafeInteger(count) || count < 1) return FAIL_USAGE;
    this.set(call, { kind: known, times: count });
    return `The next ${count === 1 ? "" : `${count} `}"${call}": ${known}.`;
  }
}

export const FAIL_USAGE = `fail CALL ${FAULT_KINDS.join("|")} [TIMES]`;
export const refusalOf = ({ refusal = REFUSAL }: Fault): Refusal => refusal;
export const nonsenseOf = ({ answer = NONSENSE }: Fault): unknown => answer;
