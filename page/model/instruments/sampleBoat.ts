// In a build for one computer the page hears the sample boat there, until instruments are chosen.
import type { NmeaSettings } from "../../../src/nmea/connectionSettings.ts";
import type { PageSettings } from "../pageSettings.ts";

declare const __QM_SAMPLE_BOAT__: string | undefined;

export function chooseSampleBoat(settings: Pick<PageSettings, "nmea" | "setNmea">): void {
  const { nmea } = settings;
  if (typeof __QM_SAMPLE_BOAT__ !== "string" || !nmea || nmea.enabled || nmea.host !== "") return;
  const { hostname: host, port } = new URL(__QM_SAMPLE_BOAT__);
  const boat: NmeaSettings = { ...nmea, enabled: true, mode: "signalk", host, port: Number(port) };
  settings.setNmea(boat);
}
