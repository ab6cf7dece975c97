// This device's position as the phone's own program tells it, which has it also while no page is open.
import type { JsonRecord } from "../../src/json.ts";
import { finiteOrNull, isFiniteNumber } from "../../src/numbers.ts";
import { LOCATION_EVENT } from "../../src/phone/phoneMessages.ts";
import type { DeviceFix } from "./browserPosition.ts";
import type { NativeHost } from "./nativeHost.ts";

/**
 * Gives no way to stop following. When the subscription fails, the page goes on without these
 * positions and the console has the reason.
 */
export function followPhonePosition(host: Pick<NativeHost, "on">, hear: (fix: DeviceFix) => void): void {
  const told = (data: JsonRecord) => {
    const fix = fixOf(data);
    if (fix !== undefined) hear(fix);
  };
  host.on(LOCATION_EVENT, told).catch((error: unknown) => console.warn("the phone's position:", error));
}

/**
 * Without a finite latitude, longitude and fix time there is no fix, and the listener hears
 * nothing.
 */
function fixOf({ lat, lon, fixTime, gpsTime, acc, sog, cog }: JsonRecord): DeviceFix | undefined {
  if (!isFiniteNumber(lat) || !isFiniteNumber(lon) || !isFiniteNumber(fixTime)) return undefined;
  // `gpsTime` is left out altogether when it is not a number, while an unknown heading or speed
  // stays in as null.
  return {
    ...{ time: fixTime, lat, lon },
    ...(isFiniteNumber(gpsTime) && { gpsTime }),
    accuracy: finiteOrNull(acc) ?? 0,
    heading: finiteOrNull(cog),
    speed: finiteOrNull(sog),
  };
}
