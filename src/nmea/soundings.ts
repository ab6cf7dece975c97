// What each of several depth sounders says: the least water under the keel counts, whichever of them sees it.
import { type DepthReading, type Receivers, receiverKey } from "./reading.ts";
import { addressOf } from "./senders.ts";

/** A sounder that says how deep it lies, or measures from the keel or the surface, needs no setting to be understood. */
const tellsReference = ({ offsetM, reference }: DepthReading): boolean =>
  Boolean(offsetM) || reference !== "transducer";

/** Two that see the bottom so equally deep below them are one sounder, heard in two ways. */
export const SAME_DEPTH_M = 0.3;

/** Only another sentence of the same sounder says how deep it lies: without that she seems to have less water. */
function isToldBetter(sounding: DepthReading, others: readonly DepthReading[]): boolean {
  const { depthBelowTransducerM: depthM = Number.NaN } = sounding;
  return (
    !tellsReference(sounding) &&
    others.some(
      ({ offsetM, depthBelowTransducerM: otherM = Number.NaN }) => offsetM && Math.abs(otherM - depthM) <= SAME_DEPTH_M,
    )
  );
}

/**
 * One reading of each sounder that has a bottom, out of those that are fresh; nothing while there is none to choose among.
 * Another address of the network may be another boat: it counts only while the boat's own tells no depth.
 */
export function soundingsOf(
  fresh: readonly DepthReading[],
  receivers: Receivers | undefined,
): readonly DepthReading[] | undefined {
  const address = receivers?.known.get(receivers.followed)?.address ?? "";
  const own = fresh.filter(({ sender }) => addressOf(sender) === address);
  const counted = own.length > 0 ? own : fresh;
  const sounders = new Map<string, DepthReading>();
  for (const reading of counted) {
    const key = receiverKey(reading.sender, reading.talker);
    const held = sounders.get(key);
    if (!held || tellsReference(reading) || !tellsReference(held)) sounders.set(key, reading);
  }
  const isOtherLeftOut = counted.length < fresh.length;
  if (sounders.size < 2 && !isOtherLeftOut) return undefined;
  const told = [...sounders.values()];
  const seen = told.filter((one) => !one.noBottom && !isToldBetter(one, told));
  if (seen.length > 0) return seen;
  // Without a bottom of her own, another boat's is still not hers.
  return isOtherLeftOut ? told : undefined;
}
