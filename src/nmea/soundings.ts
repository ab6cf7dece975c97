// What each of several depth sounders says: the least water under the keel counts, whichever of them sees it.
import { type DepthReading, type Receivers, receiverKey } from "./reading.ts";
import { addressOf } from "./senders.ts";

/** A sounder that says how deep it lies, or measures from the keel or the surface, needs no setting to be understood. */
const tellsReference = ({ offsetM, reference }: DepthReading): boolean =>
  Boolean(offsetM) || reference !== "transducer";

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
  const seen = told.filter(({ noBottom }) => !noBottom);
  if (seen.length > 0) return seen;
  // Without a bottom of her own, another boat's is still not hers.
  return isOtherLeftOut ? told : undefined;
}
