// Who still has an earlier key of the crew: it is spoken to on the channel of that key, or it hears nothing.
import { type Link, others } from "../linkState.ts";

interface HeardOn {
  /** The channel on which each member was last heard: it tells which key it has. */
  readonly heardOn: ReadonlyMap<string, string>;
}

/** Those of the earlier keys, while some member was not heard under the present one. */
export function missedChannels(
  link: Pick<Link, "channel" | "replica" | "vault" | "othersMemo"> & HeardOn,
): readonly string[] {
  const [current, ...earlier] = link.channel.open;
  const isMissed = others(link).some((id) => link.heardOn.get(id) !== current?.channel);
  return isMissed ? earlier.map(({ channel }) => channel) : [];
}
