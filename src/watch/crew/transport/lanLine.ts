// The line to the crew's devices on the same network: one text carries one message, tagged for its channel.
import { b64url, fromUtf8, hex, joinedBytes, parseB64url, utf8, utf8Length } from "../../../bytes.ts";
import { sha256 } from "../../../crypto.ts";
import { asText, isTextList, parseJson } from "../../../json.ts";
import { finiteOrNull } from "../../../numbers.ts";
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput } from "../../input.ts";
import { LIMITS } from "../lanRuntime/lanRecord.ts";
import { LABELS } from "../sealing/labels.ts";
import { Seen } from "../seen.ts";
import type { ChannelMessage } from "./routes.ts";

const SALT_BYTES = 8;
const TAG_BYTES = 16;
const HEAD_BYTES = SALT_BYTES + TAG_BYTES;
/** Of lines that were taken: the same line is not taken again. */
const SALTS_KEPT = 1024;
/** A sealed frame begins with its version, a pairing's message with "{". */
const JSON_OPEN = 123;
/** The longest text that is decoded at all. */
const LINE_MAX_LENGTH = Math.ceil((LIMITS.maxRecord * 4) / 3);
/** Room for the line's head and for the frame around an item. */
const LINE_OVERHEAD_BYTES = 400;

export interface HeardLine {
  readonly channel: string;
  readonly message: ChannelMessage;
  /** The message was taken: a copy of this line is refused from now on. */
  readonly taken: () => void;
}

export class LanLine {
  /** The host was asked to open the line. */
  started = false;
  /** The host says that it is open. */
  running = false;
  /** How many devices the host has found. */
  devices = 0;
  /** The addresses at which it can reach one alone. */
  private targets: readonly string[] = [];
  /** Where each member was last heard. */
  private readonly addresses = new Map<string, string>();
  private readonly salts = new Seen(SALTS_KEPT);

  open(c: CrewStepContext, on: boolean): void {
    if (on === this.started) return;
    this.started = on;
    c.request({ kind: "lan", op: on ? "start" : "stop" });
    if (on) return;
    this.running = false;
    this.found(0, []);
  }

  /** What the host says of the line. Answers whether more devices are there than before. */
  state(c: CrewStepContext, input: CoreInput): boolean {
    if (input.event === "peers") {
      const before = this.devices;
      this.found(finiteOrNull(input.count) ?? 0, isTextList(input.addresses) ? input.addresses : []);
      return this.devices > before;
    }
    this.running = input.running === true;
    const error = asText(input.error);
    c.log("crew-transport", { path: "lan", running: this.running, ...(error !== null && { error }) });
    return false;
  }

  /** `line`: of `lineText`. Without addresses to every device. */
  send(c: CrewStepContext, line: string, to?: readonly string[]): void {
    c.request({ kind: "lan-send", line, ...(to && { to }) });
  }

  heardAt(member: string, address: string): void {
    this.addresses.set(member, address);
  }

  /** Null: the host cannot reach the member alone. */
  addressOf(member: string): string | null {
    const address = this.addresses.get(member);
    return address !== undefined && this.targets.includes(address) ? address : null;
  }

  /** Null for what is no line on one of the channels, or was taken before. */
  parse(line: string, channels: readonly string[]): HeardLine | null {
    const bytes = line.length <= LINE_MAX_LENGTH ? parseB64url(line) : undefined;
    if (!bytes || bytes.length <= HEAD_BYTES || bytes.length > LIMITS.maxRecord) return null;
    const salt = b64url(bytes.subarray(0, SALT_BYTES));
    if (this.salts.has(salt)) return null;
    const tag = hex(bytes.subarray(SALT_BYTES, HEAD_BYTES));
    const channel = channels.find((one) => lanTag(one, salt) === tag);
    const message = channel === undefined ? null : messageOf(bytes.subarray(HEAD_BYTES));
    if (channel === undefined || !message) return null;
    return { channel, message, taken: () => this.salts.fresh(salt) };
  }

  private found(devices: number, targets: readonly string[]): void {
    this.devices = devices;
    this.targets = targets;
    for (const [member, address] of this.addresses) if (!targets.includes(address)) this.addresses.delete(member);
  }
}

export function lineText(c: Pick<CrewStepContext, "rand">, channel: string, message: ChannelMessage): string {
  const salt = c.rand(SALT_BYTES);
  const tag = tagBytes(channel, b64url(salt));
  return b64url(joinedBytes([salt, tag, message instanceof Uint8Array ? message : utf8(JSON.stringify(message))]));
}

/** Tells whose line it is without opening anything. Another one for each line, so that nobody else sees a pattern. */
const lanTag = (channel: string, salt: string): string => hex(tagBytes(channel, salt));

const tagBytes = (channel: string, salt: string): Uint8Array =>
  sha256(utf8(`${LABELS.lanTag}|${channel}|${salt}`)).subarray(0, TAG_BYTES);

function messageOf(bytes: Uint8Array<ArrayBuffer>): ChannelMessage | null {
  if (bytes[0] !== JSON_OPEN) return bytes.slice();
  return (parseJson(fromUtf8(bytes)) as object | undefined) ?? null;
}

/**
 * Whether an item with this body fits one line, which is the narrowest of all ways. A text is counted as it travels
 * there: in base64url.
 */
export function fitsEveryPath(body: string | Uint8Array): boolean {
  const bytes = typeof body === "string" ? Math.ceil((utf8Length(body) * 4) / 3) : body.length;
  return LINE_OVERHEAD_BYTES + bytes <= LIMITS.maxRecord;
}
