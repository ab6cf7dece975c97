// Stands for a device's crew: small parts that note what they are told, and say what a test gives them.
import type { CrewStepContext } from "../../src/watch/context.ts";
import {
  type AgreedAnchor,
  type CrewDocument,
  type CrewNow,
  type CrewParts,
  type DeviceFacts,
  NO_CREW,
  NO_SERVER,
  type OwnWatches,
} from "../../src/watch/core/crewContracts.ts";
import type { CrewView } from "../../src/watch/crew/crewView.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import { madeCrewView } from "./madeCrewView.ts";

/**
 * The same id as in madeCrewView, so that `now` and `view` speak of one device.
 */
const SELF_ID = "0a0a0a0a0a0a";

export class MadeCrew {
  readonly heard: CoreInput[] = [];
  device: DeviceFacts | null = null;
  published: OwnWatches | null = null;
  now: CrewNow = { ...NO_CREW, selfId: SELF_ID };
  agreed: AgreedAnchor | null = null;
  resting = false;
  /** What the link does with an input. */
  hear: (c: CrewStepContext, input: CoreInput) => void = () => {};
  /** What the record does once this device's entry is written. */
  afterPublish: () => void = () => {};
  view: CrewView = madeCrewView();

  /** Enters a crew with a vessel and no other member. */
  join(doc: Partial<CrewDocument> = {}): void {
    // The given fields come last and replace the defaults: with `members` given, the crew has just
    // those. The device's own id stays as it was.
    this.now = { ...this.now, doc: { crewId: "c1", members: {}, ...doc }, vessel: { id: "v1", name: "Wild Duck" } };
  }

  /**
   * The parts read this object at each call, so a test can change its fields after handing them
   * out. `others` replaces whole parts: a given `link` must be complete, as it is not merged with
   * the one here.
   */
  parts(others: Partial<CrewParts> = {}): CrewParts {
    // Inside the getters below, `this` is the literal they stand in, so they need another name for
    // this object.
    const crew = this;
    return {
      link: {
        server: NO_SERVER,
        ...{ relaying: false, cameraNeedsApp: false, inCall: false, viewedDue: 70 },
        // A getter, because a plain field would keep the value from when the parts were made.
        get resting() {
          return crew.resting;
        },
        step: (c, inputs, device) => {
          // Noted before the inputs, so that `hear` already finds the device's present facts. Each
          // input is likewise in `heard` before `hear` gets it.
          crew.device = device;
          for (const input of inputs) {
            crew.heard.push(input);
            crew.hear(c, input);
          }
        },
        view: () => crew.view,
      },
      record: {
        get now() {
          return crew.now;
        },
        syncAnchor: () => crew.agreed,
        publishAlarm: (_, watches) => {
          // Noted first, so that `afterPublish` can look at what was just published, or set
          // `agreed` in answer to it.
          crew.published = watches;
          crew.afterPublish();
        },
        keepBoatTrack: () => {},
      },
      boatLive: {
        // Always the ids that join uses by default, whether or not a crew was joined.
        facts: () => ({ vessel: "v1", crewId: "c1", consent: true, optedOut: [] }),
        hearsAnyone: () => false,
        apply: () => {},
        boatWant: () => {},
        boatSend: () => true,
        boatPresence: () => {},
        liveWant: () => {},
        liveSend: () => {},
      },
      history: { view: () => ({ fixes: [], msgs: [] }), scope: (vesselId) => vesselId, keepOwn: () => {} },
      inbox: { take: () => null },
      chat: null,
      calls: null,
      ...others,
    };
  }
}
