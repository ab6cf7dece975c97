// The device locates itself beside the boat's GPS: a phone by real GPS time, a browser by its computer's own clock.
import type { Scenario } from "../world.ts";

export const ownGps: Scenario = {
  name: "own GPS",
  start({ clock, random, reception, gpsTime, hear }) {
    const by = random.pick(["none", "phone", "browser"]);
    const everyMs = by === "phone" ? 1000 : random.whole(2000, 20_000);
    const locate = () => {
      const seen = reception.seen();
      const fixTime = clock.now();
      const stamp = by === "phone" ? { gpsTime: gpsTime(), clockUncertaintyMs: 100 } : { gpsTime: fixTime };
      if (seen) hear({ kind: "fix", source: "gps", lat: seen.lat, lon: seen.lon, acc: 10, fixTime, ...stamp });
      clock.set(locate, everyMs);
    };
    if (by !== "none") clock.set(locate, random.whole(0, 60_000));
    return {};
  },
};
