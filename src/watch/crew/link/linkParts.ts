// The crew link as the core's stages see it.
import { ServerCalls } from "../../calls/serverCalls.ts";
import { ChatEngine } from "../../chat/chatEngine.ts";
import type { ChatPort } from "../../chat/chatFacts.ts";
import type { CrewStepContext } from "../../context.ts";
import {
  type CrewLinkPart,
  type CrewNow,
  type CrewParts,
  type DeviceFacts,
  NO_CREW,
  type ServerFacts,
} from "../../core/crewContracts.ts";
import type { CoreInput } from "../../input.ts";
import type { AccountInbox } from "../account/accountInbox.ts";
import { sessionAccount } from "../account/session.ts";
import { type CrewCommand, readCrewCommand } from "../crewCommand.ts";
import type { CrewView } from "../crewView.ts";
import { crewVessel } from "../document/crewRoles.ts";
import { isTransportInput } from "../transport/transportInput.ts";
import { linkDue } from "./linkDue.ts";
import { crewOf } from "./linkState.ts";
import { isResting, type TickLink, tick } from "./linkTick.ts";
import { historyScope, keepOwnHistory } from "./ownHistory.ts";
import { applyControl, controlFacts } from "./publishingFacts.ts";
import { refreshInbox } from "./transportHooks.ts";

/** The link with what is not called from one folder to another. */
export interface JoinedLink {
  readonly link: TickLink;
  readonly inbox: AccountInbox;
  intent(c: CrewStepContext, command: CrewCommand): void;
  buildView(c: CrewStepContext): CrewView;
}

/**
 * Nearly every entry is a function or getter over the one link, so a stage reads the state as it
 * stands when it asks, not as it was when the parts were made. The outer `c` serves only to build
 * the chat engine; each other call brings its own step.
 */
export function linkParts(joined: JoinedLink, c: CrewStepContext): CrewParts {
  const { link, inbox } = joined;
  const chatPort: ChatPort = {
    facts: (step) => link.chatFacts(step),
    send: (step, items, to) => link.sendItems(step, items, to),
  };
  const { transport, hist } = link;
  let now = NO_CREW;
  return {
    link: new SteppedLink(joined),
    record: {
      get now() {
        // The last answer is handed back in, so that readers get the same object until the
        // document or this device's id changes, and may compare by identity.
        now = crewNow(link, now);
        return now;
      },
      syncAnchor: (c, held) => link.syncAnchor(c, held),
      publishAlarm: (c, watches) => link.writeOwn(c, watches),
      keepBoatTrack: (c, position) => link.keepBoatTrack(c, position),
    },
    boatLive: {
      facts: () => controlFacts(link),
      hearsAnyone: (m) => transport.anyoneThere(m),
      apply: (c, control) => applyControl(link, c, control),
      boatWant: (c, vesselId) => transport.wantBoat(c, vesselId),
      boatSend: (c, beat) => transport.sendBoat(c, beat),
      boatPresence: (c, presence) => transport.setListening(c, presence),
      liveWant: (c, hashes) => transport.wantLive(c, hashes),
      liveSend: (c, message) => transport.sendLive(c, message),
    },
    history: {
      view: () => hist.view,
      scope: (vesselId) => historyScope(link, vesselId),
      keepOwn: (c, fix, vesselId, aboard) => keepOwnHistory(link, c, fix, vesselId, aboard),
    },
    inbox: {
      take: () => {
        // Must come before `take`, which would otherwise answer from the inbox as it stood before
        // the refresh.
        refreshInbox(link, inbox);
        return inbox.take();
      },
    },
    chat: new ChatEngine(chatPort, c),
    calls: new ServerCalls(() => {
      // Read at each call, so a changed session, backend or call state counts from the next call
      // on.
      const { session, backend, online } = transport.server;
      const facts = { session, backend, online, account: sessionAccount(session) };
      return { ...facts, selfId: link.vault.selfId, linkBusy: link.inCall() };
    }),
  };
}

/** `before` itself while it tells the same. */
function crewNow(link: TickLink, before: CrewNow): CrewNow {
  // Goes through `crewOf`, so the document is null while this device leaves, although the replica
  // is still held.
  const doc = crewOf(link)?.doc ?? null;
  const { selfId } = link.vault;
  // Compares the document by identity: a change made inside the same object would go unnoticed
  // here, and the old vessel name would stay.
  if (before.doc === doc && before.selfId === selfId) return before;
  const vessel = doc && crewVessel(doc);
  return { doc, selfId, vessel: vessel && { id: vessel.edit.id, name: vessel.edit.name } };
}

/** Inputs that come several times a second, and of themselves change nothing shown. */
const UNSEEN_KINDS: ReadonlySet<string> = new Set(["fix", "instruments"]);

/**
 * Feeds the inputs of a step to the link one by one, with a tick after each, and builds the view
 * only when something shown may differ. `step` and `view` work as a pair: `view` notes the next
 * deadline, and until another tick runs, `step` may use it to skip the tick for frequent inputs.
 */
class SteppedLink implements CrewLinkPart {
  private readonly joined: JoinedLink;
  private readonly own: TickLink;
  private shown: CrewView | null = null;
  /** When the view was last taken, this was the next deadline. */
  private due: number | null = null;
  /** No tick has followed since. */
  private isDueKnown = false;

  constructor(joined: JoinedLink) {
    this.joined = joined;
    this.own = joined.link;
  }

  get server(): ServerFacts {
    return this.own.transport.server;
  }

  get relaying(): boolean {
    // Before the relay's first decision `relayNow` is null, which counts as sending nothing.
    return (this.own.relayNow?.send ?? 0) !== 0;
  }

  get cameraNeedsApp(): boolean {
    return this.own.camera.needsApp;
  }

  get inCall(): boolean {
    return this.own.inCall();
  }

  get resting(): boolean {
    return isResting(this.own);
  }

  get viewedDue(): number | null {
    // Not worked out anew here: it is as old as the last `view` that asked `linkDue`.
    return this.due;
  }

  step(c: CrewStepContext, inputs: readonly CoreInput[], { appOpen, demand, power }: DeviceFacts): void {
    const link = this.own;
    link.appOpen = appOpen;
    // This device slept, or its clock was set: GPS time was forgotten, and any member may know it.
    if (link.clock.apartMs !== 0) link.askClockSoon();
    // Demand and camera power are set before the loop, so every input and tick of this step
    // already works with them.
    link.setDemand(c, demand);
    link.camera.power(power);
    for (const input of inputs) {
      // With `due` at 5000, a fix at 4999 leaves the view as it is, while one at 5000 marks it
      // dirty: the tick then also does what was waiting, and that may show.
      const isDue = this.due !== null && c.m >= this.due;
      const isSeen = isDue || !UNSEEN_KINDS.has(input.kind);
      if (isSeen) link.viewDirty = true;
      link.lastM = c.m;
      link.steps += 1;
      this.take(c, input);
      // Nobody hears of it, and whatever else waits has its deadline.
      if (!isSeen && this.isAlone) continue;
      // The tick may move any deadline, so `due` can no longer be relied on. For a command
      // followed by a fix in one step, the fix gets its tick too, since no `view` came between.
      this.isDueKnown = false;
      tick(link, c, input.kind === "fetched" ? input : null);
      link.hist.tick(c.m);
    }
    // Asked once, after all inputs, as any of them may have changed the session; this device's
    // entry is then written again.
    if (!link.transport.takeSessionChange()) return;
    link.viewDirty = true;
    link.writeOwn(c);
  }

  private take(c: CrewStepContext, input: CoreInput): void {
    const link = this.own;
    if (isTransportInput(input)) {
      link.transport.input(c, input);
      return;
    }
    switch (input.kind) {
      case "fix":
        link.ownFix(c, input);
        break;
      case "instruments":
        link.takeInstruments(c, input);
        break;
      case "command": {
        // A missing command, or one that cannot be read, is passed over without an error; the tick
        // still follows.
        const command = input.cmd && readCrewCommand(input.cmd);
        if (command) this.joined.intent(c, command);
        break;
      }
      case "camera":
        link.camera.hostInput(c, input);
        // After `hostInput`, so that the entry is compared with the camera's new state.
        link.writeOwn(c);
        break;
    }
  }

  /**
   * False after each tick until the next `view`, and as long as there is a crew, an old crew to
   * tell or an open pairing channel.
   */
  private get isAlone(): boolean {
    const { replica, farewell, pairing } = this.own;
    return this.isDueKnown && replica === null && farewell === null && pairing.channels.length === 0;
  }

  view(c: CrewStepContext): CrewView {
    const link = this.own;
    // When alone, no tick has run since `due` was worked out, so it still holds.
    if (!this.isAlone) {
      this.due = linkDue(link);
      this.isDueKnown = true;
    }
    const crew = this.shown?.crew;
    // This value is compared at each call, since it can differ without `viewDirty` being set.
    const isSame = !link.viewDirty && (!crew || crew.watchFromCrew === link.core.watchFromCrew(crew.crewId));
    if (this.shown && isSame) return this.shown;
    // Cleared before building: a mark set while the view is built survives and leads to a new one
    // next time.
    link.viewDirty = false;
    this.shown = this.joined.buildView(c);
    return this.shown;
  }
}
