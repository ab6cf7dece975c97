// What the transport asks of the crew link.
import type { AccountInbox } from "../account/accountInbox.ts";
import { sessionAccount } from "../account/session.ts";
import type { TransportOwner } from "../transport/routes.ts";
import { encodeItem } from "../wire/wireItems.ts";
import type { Link } from "./linkState.ts";

/** `linked`: the transport is there before the link is; it asks nothing until then. */
export function transportHooks(selfId: string, inbox: AccountInbox, linked: () => Link): TransportOwner {
  return {
    selfId,
    message: (c, channel, message, path, address) => linked().received(c, channel, message, path, address),
    ready: (c, channel) => {
      const link = linked();
      const isCrews = channel !== null && link.channel.owns(channel);
      if (channel === null || isCrews) link.sendDigest(c);
      if (!isCrews) link.pairing.ready(c);
      link.farewellReady(c, channel);
    },
    server: (c, topic, event, payload, bytes) => {
      if (topic === "live" || (topic === "boat" && event === null)) return;
      if (topic === "inbox") {
        refreshInbox(linked(), inbox);
        if (event === "delta") inbox.receive(payload, bytes);
      }
      c.crewNews({ kind: "server-event", topic, event, payload });
    },
    wrap: (c, channel, inner, lagMs) => {
      const link = linked();
      // Nobody is to be reached under an earlier key who could have the current one.
      if (link.channel.open[0]?.channel !== channel) return null;
      const stamp = Math.round(c.t);
      const item = encodeItem("fwd", { f: inner, lag: lagMs }, stamp);
      return item && link.channel.sealWire(c, stamp, [item]);
    },
    wanted: (member, kinds) => linked().wantedBy(member, kinds),
    gridTickAfter: (m) => linked().gridTickAfter(m),
  };
}

/** What comes belongs to whoever is signed in now. */
export function refreshInbox({ transport }: Pick<Link, "transport">, inbox: AccountInbox): void {
  const { session, joined } = transport.server;
  inbox.view(sessionAccount(session), joined);
}
