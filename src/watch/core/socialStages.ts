// The stages of the social duties: notices of friends and posts, pushed news, the boat's published place, log upload.
import { aboardFixAgeMs, aboardIds } from "../crew/boatLive/publishedCrew.ts";
import type { CrewNews } from "../crew/crewNews.ts";
import { mailNotice, newsPushed } from "../social/accountNotices.ts";
import { NO_SERVER, type PublishControl } from "./crewContracts.ts";
import { commandOf } from "./inputFacts.ts";
import { clocked, type Stage } from "./stage.ts";

/**
 * Every stage here is clocked and carries a guard, so a throw in one duty becomes a log row of
 * that kind and the other duties still get their turn.
 */
export const socialStages = {
  follows: clocked(
    ["followNotices", "notifyRule"],
    ({ followNotices, notifyRule }, { input }, { host }, c) => {
      const command = commandOf(input, "follows.live");
      // The rule is asked only when a command has come, and its answer travels with the clock as
      // the field on.
      if (command) followNotices.step({ ...c, on: notifyRule.on(host, "nearYou") }, command);
    },
    { kind: "follows-error" },
  ),

  pushedNews: clocked(
    [],
    (_parts, { input }, _core, c) => {
      const command = commandOf(input, "chat.pushed");
      if (command) newsPushed(c, command);
    },
    { kind: "news-push-error" },
  ),

  mailNotice: clocked(
    [],
    (_parts, { crewNews }, _core, c) => {
      for (const news of crewNews) {
        if (news.kind === "server-event" && news.topic === "inbox" && news.event === "notice") {
          mailNotice(c, news.payload);
        }
      }
    },
    { kind: "notice-error" },
  ),

  logUpload: clocked(
    ["logUpload"],
    ({ logUpload }, { input }, { hostPower, crew }, c) => {
      // Called in each step with a clock, command or not. The session is null while the crew link
      // has not started.
      logUpload.step(c, input, hostPower, crew?.link.server.session ?? null);
    },
    { kind: "log-upload-error" },
  ),

  publishBoat: clocked(
    ["boatPublisher"],
    ({ boatPublisher, position, track }, step, core, c) => {
      // Returning here leaves core.boatPublishWake as it was.
      if (core.crew === null) return;
      const { link, boatLive } = core.crew;
      const { input, crewView, crewNews, aboardTag, selection } = step;
      // Must come before the command and the step, so that both find a control that knows the
      // connection and the server's latest word.
      hearServer(boatPublisher.control, link.server.joined, crewNews, c.m);
      const command = commandOf(input, "boat.publish");
      if (command) boatPublisher.command(c, command);
      const { ownFix: own, aboard } = position;
      const { ashore } = aboard.view;
      const { doc, selfId } = step.crew;
      const members = crewView?.members ?? [];
      const self = {
        id: selfId,
        ashore,
        trackShare: crewView?.self.trackShare ?? false,
        fixAgeMs: aboardFixAgeMs(own, selection, c.t),
      };
      // The place of link.server counts: a field of its own would replace one of the same name
      // above it, but gives way to beats, own and instruments below. An empty selfId becomes null.
      // With members present, alone still holds if hearsAnyone says no.
      const facts = {
        tracking: track.recording(doc),
        ashore,
        tagged: aboardTag,
        alone: members.length === 0 || !boatLive.hearsAnyone(c.m),
        aboard: aboardIds(self, members),
        device: selfId || null,
        control: boatLive.facts(),
        ...link.server,
        beats: beatsIn(crewNews),
        own,
        instruments: selection.snapshot,
      };
      boatPublisher.step(c, boatLive, facts, input.kind === "fetched" ? input : null);
      // After the publisher's step, so that what the step changed in the control is applied at
      // once and not a step later.
      if (step.crewRan) boatLive.apply(c, boatPublisher.control);
      const due = boatPublisher.due();
      // With c.m at 10, a due of 15 is kept, while 10 or 5 becomes null.
      core.boatPublishWake = due !== null && due > c.m ? due : null;
    },
    { kind: "boat-publish-error" },
  ),

  postsNearby: clocked(
    ["postsNearby", "notifyRule"],
    ({ postsNearby, notifyRule, position }, { input, crew: { doc } }, { host, crew }, c) => {
      const command = commandOf(input, "posts.seen");
      if (command) postsNearby.command(command);
      const { ashore, boat } = position.aboard.view;
      // Without a crew link NO_SERVER stands in, so this stage goes on stepping where publishBoat
      // returns early.
      const { session, backend, online, joined } = crew?.link.server ?? NO_SERVER;
      const facts = {
        session,
        backend,
        online,
        joined,
        on: notifyRule.on(host, "postsNearby"),
        onVessel: doc !== null,
        ashore,
        boat,
      };
      postsNearby.step(c, facts, input.kind === "fetched" ? input : null);
    },
    { kind: "posts-near-error" },
  ),
} satisfies Record<string, Stage>;

/** The server's word on the boat comes over the account's live topic. */
function hearServer(control: PublishControl, joined: boolean, crewNews: readonly CrewNews[], m: number): void {
  // Told in every call, also when there is no news, and always ahead of the events.
  control.connection(joined);
  for (const news of crewNews) {
    if (news.kind !== "server-event" || news.topic !== "inbox") continue;
    // Other inbox events are passed over here; "notice" is taken up by the mailNotice stage.
    if (news.event === null) control.rejoin();
    else if (news.event === "delta") control.event(news.payload, m);
  }
}

/**
 * Gives the payloads in the order they came, whatever the event's name, and an empty list if there
 * are none.
 */
const beatsIn = (crewNews: readonly CrewNews[]): unknown[] =>
  crewNews.flatMap((news) => (news.kind === "server-event" && news.topic === "boat" ? [news.payload] : []));
