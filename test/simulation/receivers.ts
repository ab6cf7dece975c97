// The GPS receivers that a boat's link brings: her own, perhaps a second one, and on a network those of other boats.
import { startReceiver } from "./madeReceiver.ts";
import { startNeighbours } from "./neighbours.ts";
import { startNewAddress } from "./newAddress.ts";
import { startStillReceiver } from "./stillReceiver.ts";
import type { StutteringLink } from "./stutteringLink.ts";
import type { Air } from "./world.ts";

/** Answers by what name the link brings her own. */
export function startReceivers(air: Air, link: StutteringLink): string {
  const { random, reception } = air;
  const isNetwork = random.chance(0.4);
  const source = isNetwork ? "nmea-udp://10.0.0.5:4000" : "tcp";
  const other = random.pick(["none", "none", "takes turns", "stands still", "none"]);
  startReceiver(air, link, { talker: "GP", source, seen: () => reception.seen() });
  if (other === "takes turns") startReceiver(air, link, { talker: "GN", source, seen: () => reception.seen() });
  if (other === "stands still") startStillReceiver(air, link, isNetwork ? "nmea-udp://10.0.0.9:4000" : source);
  if (isNetwork && random.chance(0.5)) startNeighbours(air, link);
  if (isNetwork && random.chance(0.7)) startNewAddress(air, link);
  return source;
}
