// What becomes of each input that a phone's program hands in: the core's, the GPS watch's, the instrument streams', or the store's.
import { utf8Length } from "../bytes.ts";
import { asText, isRecord, type JsonRecord } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";
import type { StreamHub } from "../streams/streamHub.ts";
import type { GpsWatch } from "../watch/host/gps/gpsWatch.ts";
import { locationFix } from "../watch/host/gps/locationFix.ts";
import { GUARDS } from "../watch/host/guardTimings.ts";
import type { HostShell } from "../watch/host/shell/hostShell.ts";
import { isHostInput } from "../watch/host/shell/inputClass.ts";
import { hostHolds, pageInput } from "../watch/host/shell/pageInput.ts";
import type { StorageOutcome } from "../watch/host/shell/storageEdges.ts";
import { type CoreInput, hostPowerOf } from "../watch/input.ts";
import type { InstrumentCommand } from "../watch/instrumentSource.ts";
import type { CoreLogRow } from "../watch/request.ts";

export interface RawTakers {
  readonly shell: Pick<HostShell, "accepts" | "receive">;
  readonly gps: Pick<GpsWatch, "input" | "fix" | "off">;
  readonly streams: Pick<StreamHub, "receive">;
  readonly stored: (outcome: StorageOutcome) => void;
  readonly log: (row: CoreLogRow) => void;
  /** The program holds something for a watch, and so feeds the core its own position. */
  holds: boolean;
}

/** `bytes`: of its JSON text, as the program measured them. */
export function takeRaw(raw: unknown, bytes: number | undefined, takers: RawTakers): void {
  if (!isHostInput(raw)) {
    takers.log({ kind: "watch-core-input-rejected", reason: "malformed" });
    return;
  }
  switch (raw.kind) {
    case "rejected":
      takers.log({
        kind: "watch-core-input-rejected",
        inputKind: asText(raw.inputKind) ?? "",
        bytes: isFiniteNumber(raw.bytes) ? raw.bytes : null,
        limitBytes: GUARDS.inputMaxBytes,
      });
      break;
    case "page":
      takeMeasured(pageInput(raw.input, takers.holds), takers);
      break;
    case "location":
      takeMeasured(asInput(locationFix(raw)), takers);
      break;
    case "storage":
      takers.stored({
        kind: "storage",
        store: raw.store === "snapshot" ? "snapshot" : "kv",
        ok: raw.ok === true,
        message: asText(raw.message) ?? "",
      });
      break;
    case "gps-watch":
    case "gps-renew-failed":
    case "gps-hold":
      takers.gps.input(raw);
      break;
    case "stream":
      takeStream(raw, takers);
      break;
    default:
      takeInput(raw, bytes, takers);
  }
}

const asInput = (fix: ReturnType<typeof locationFix>): CoreInput | undefined => fix && { ...fix };

function takeMeasured(input: CoreInput | undefined, takers: RawTakers): void {
  const bytes = input && takers.shell.accepts(input);
  if (input !== undefined && bytes !== undefined) takeInput(input, bytes, takers);
}

/** One that goes to the core. */
function takeInput(input: CoreInput, bytes: number | undefined, takers: RawTakers): void {
  if (input.kind === "power") takers.holds = hostHolds(hostPowerOf(input));
  else if (input.kind === "fix") takers.gps.fix();
  else if (input.kind === "gps" && input.state === "off") takers.gps.off();
  takers.shell.receive(input, bytes);
}

/** The core connects to a Signal K server by itself; every other source is the streams'. */
function takeStream(raw: CoreInput, { shell, streams }: RawTakers): void {
  const { op } = raw;
  if (typeof op !== "string") return;
  if (op === "start") {
    const cmd = linkCommand(raw);
    const input = { kind: "command", cmd: { ...cmd } };
    shell.receive(input, utf8Length(JSON.stringify(input)));
  }
  streams.receive({ ...raw, op });
}

function linkCommand({ transport, streamUrl, token, selfContext }: JsonRecord): InstrumentCommand {
  const url = transport === "signalk" ? asText(streamUrl) : null;
  if (url === null) return { type: "instruments.link", link: null };
  const link = { url, token: asText(token), selfContext: asText(selfContext) };
  return { type: "instruments.link", transport: "signalk", link };
}

/** The entries of the program's text; what is none becomes a malformed one, so that a row tells of it. */
export function rawEntry(entry: unknown): readonly [unknown, number | null, number | null, number | undefined] {
  const [raw, wallMs, monotonicMs, bytes]: readonly unknown[] = Array.isArray(entry) ? entry : [];
  return [
    isRecord(raw) ? raw : null,
    isFiniteNumber(wallMs) ? wallMs : null,
    isFiniteNumber(monotonicMs) ? monotonicMs : null,
    isFiniteNumber(bytes) ? bytes : undefined,
  ];
}
