// The stages of the social duties: notices of friends and posts, pushed news, the boat's published place, log upload.
import type { CrewStepContext } from "../context.ts";
import { commandOf } from "./inputFacts.ts";
import type { CrewLinkPart, PublishContext, ServerFacts } from "./partContracts.ts";
import { clocked, type Stage } from "./stage.ts";

const NO_SERVER: ServerFacts = { session: null, backend: null, online: null };

export const socialStages = {
  follows: clocked(
    ["followNotices", "notifyRule"],
    ({ followNotices, notifyRule }, { input }, { host }, c) => {
      const command = commandOf(input, "follows.live");
      if (command) followNotices.step({ ...c, on: notifyRule.on(host, "nearYou") }, command);
    },
    { kind: "follows-error" },
  ),

  pushedNews: clocked(
    ["social"],
    ({ social }, { input }, _, c) => {
      const command = commandOf(input, "chat.pushed");
      if (command) social.newsPushed(c, command);
    },
    { kind: "news-push-error" },
  ),

  logUpload: clocked(
    ["logUpload"],
    ({ logUpload }, { input }, { hostPower, crew }, c) => {
      logUpload.step(c, input, hostPower, crew?.server.session ?? null);
    },
    { kind: "log-upload-error" },
  ),

  publishBoat: clocked(
    ["boatPublisher", "social"],
    ({ boatPublisher, position, social, track }, step, core, c) => {
      const { crew } = core;
      if (crew === null) return;
      const { input, crewView, aboardTag, selection } = step;
      const context = publishContext(c, crew);
      const command = commandOf(input, "boat.publish");
      if (command) boatPublisher.command(context, command);
      const { ownFix: own, aboard } = position;
      const { ashore } = aboard.view;
      const members = crewView?.members ?? [];
      const self = {
        id: crew.selfId,
        ashore,
        trackShare: crewView?.self.trackShare ?? false,
        fixAgeMs: own && c.t - own.time,
      };
      const facts = {
        tracking: track.recording(crew.doc),
        ashore,
        tagged: aboardTag,
        alone: members.length === 0 || !crew.hearsAnyone(c.m),
        aboard: social.aboardIds(self, members),
        device: crew.selfId || null,
        control: crew.controlFacts(),
        ...crew.server,
        beats: crew.boatTake(),
        own,
        instruments: selection.snapshot,
      };
      boatPublisher.step(context, facts, input.kind === "fetched" ? input : null);
      if (step.crewContext) crew.applyControl(step.crewContext);
      const due = boatPublisher.due();
      core.boatPublishWake = due !== null && due > c.m ? due : null;
    },
    { kind: "boat-publish-error" },
  ),

  postsNearby: clocked(
    ["postsNearby", "notifyRule"],
    ({ postsNearby, notifyRule, position }, { input }, { host, crew }, c) => {
      const command = commandOf(input, "posts.seen");
      if (command) postsNearby.command(command);
      const { ashore, boat } = position.aboard.view;
      const facts = {
        ...(crew?.server ?? NO_SERVER),
        on: notifyRule.on(host, "postsNearby"),
        onVessel: crew !== null && crew.crewId !== null,
        ashore,
        boat,
      };
      postsNearby.step(c, facts, input.kind === "fetched" ? input : null);
    },
    { kind: "posts-near-error" },
  ),
} satisfies Record<string, Stage>;

/** The publisher talks on the boat's live channels, which are the crew link's. */
const publishContext = (c: CrewStepContext, crew: CrewLinkPart): PublishContext => ({
  ...c,
  boatWant: (vessel) => crew.boatWant(c, vessel),
  boatSend: (beat) => crew.boatSend(c, beat),
  boatPresence: (presence) => crew.setListening(c, presence),
  liveWant: (hashes) => crew.liveWant(c, hashes),
  liveSend: (message) => crew.liveSend(c, message),
});
