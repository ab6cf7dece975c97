// The lines in which the log and the host's events tell of squalls. Others read them: their form is fixed.
import type { LatLon } from "../../geo.ts";
import type { NamedCell } from "./probabilityShadow.ts";
import type { SquallEvent } from "./squallHit.ts";
import type { OutcomeRecord } from "./warningOutcome.ts";
import type { EdgeThreat } from "./weatherWarning.ts";

const oneDecimal = (value: number | null, unit: string): string => (value === null ? "-" : value.toFixed(1) + unit);

/** For example "squall-hit hit wind=31.0kn from=225 peak=31.0kn pressureRise=1.8hPa anchored=true". */
export function squallLine(event: SquallEvent, anchored: boolean): string {
  const { kind, windKt, fromDeg, peakKt, pressureRiseHpa } = event;
  return [
    "squall-hit",
    kind.toLowerCase(),
    `wind=${oneDecimal(windKt, "kn")}`,
    `from=${fromDeg === null ? "-" : Math.round(fromDeg)}`,
    `peak=${oneDecimal(peakKt, "kn")}`,
    `pressureRise=${oneDecimal(pressureRiseHpa, "hPa")}`,
    `anchored=${anchored}`,
  ].join(" ");
}

export function outcomeLine({ atMs, text, maxWind, squallAtMs }: OutcomeRecord, watchEnded: boolean): string {
  const wind = maxWind ? `${oneDecimal(maxWind.kt, " kn")} at ${maxWind.atMs}` : "unknown (no instrument wind)";
  const squall = squallAtMs === null ? "none" : `at ${squallAtMs}`;
  const ended = watchEnded ? " (watch ended)" : "";
  return `weather-outcome${ended} warned ${atMs} "${text}": max wind ${wind}, squall hit ${squall}`;
}

/** What a warning was judged by. It follows the warning's words, from which " | edge " parts it. */
export function threatLine(threat: EdgeThreat, boat: LatLon): string {
  const { edge, edgeKm, edge10Km, closure10Km, etaMin, core45Km, core50Km } = threat;
  return [
    ` | edge ${edge.id}`,
    `edge ${oneDecimal(edgeKm, " km")}`,
    `back ${oneDecimal(edge10Km, " km")}`,
    `close10 ${oneDecimal(closure10Km, " km")}`,
    `eta ${oneDecimal(etaMin, " min")}`,
    `core45 ${oneDecimal(core45Km, " km")}`,
    `core50 ${oneDecimal(core50Km, " km")}`,
    `max ${Math.round(edge.maxDbz)}`,
    `flashes ${edge.flashes10m}`,
    `frame ${edge.atMs}`,
    `boat ${boat.lat.toFixed(4)},${boat.lon.toFixed(4)}`,
  ].join(" ");
}

/** The storm cell that a probability is told with. */
export function nowcastRow({ cell: { id, leadMin, dbz, lat, lon }, edgeKm }: NamedCell): object {
  return { id, leadMin, dbz, edgeKm, lat, lon };
}
