// The Crew task of a large crew, which hears of every device once a second.

import { PageLayout } from "../../../page/layout/pageLayout.ts";
import { TaskPanel } from "../../../page/layout/tasks.ts";
import { CrewViewSource } from "../../../page/model/crew/crewViewSource.ts";
import { queueFrameJob } from "../../../page/run/frameJobs.ts";
import { CrewPanel } from "../../../page/screens/crew/panel/crewPanel.ts";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import { madeCrewView, madeMember, madeOwnCrew } from "../../made/madeCrewView.ts";

/**
 * The 24 devices are the own one and 23 members, whose names and accounts repeat after 12: devices
 * 0 and 12 both belong to "Sailor 0".
 */
const [PEOPLE, DEVICES] = [12, 24];

// The texts are set before the panel is built, which needs them for its labels.
useEnglish(Object.values(NAMESPACES));

/**
 * Does nothing until the source subscribes, which puts its own listener here. From then on a call
 * stands for a message from the core.
 */
let tellState: (state: WatchState) => void = () => {};
const source = new CrewViewSource({
  command: () => {},
  onWatchState: (hear) => {
    tellState = hear;
    return () => {};
  },
});
/**
 * The real panel with the rest of the application replaced by empty answers, so that the measured
 * time is the list's own.
 */
const panel = new CrewPanel(
  {
    ...{ source, actions: { call: () => {}, messageCrew: () => {}, messagePerson: () => {}, showOnChart: () => {} } },
    ...{
      ownFix: () => null,
      face: (account) => ({ name: `Sailor ${account}`, photo: null }),
      accountName: () => "Ann",
    },
    ...{
      openPerson: () => {},
      isSold: () => false,
      hasOtherCrew: () => false,
      leaveWith: () => {},
      chooseBoat: () => {},
      openContacts: () => {},
      sharingRow: () => null,
    },
    ...{ fedAlarm: () => null, anchorAlarmOn: () => false, inService: false },
  },
  new TaskPanel(new PageLayout(document.body)),
);

let second = 0;
/** As the core tells it: each device moved a little, and was heard a moment ago. */
function view(): WatchState {
  // Grows by one with each view, so no two in a row are alike. Each member moves 0.00001 degrees
  // north, about a metre, and quietMs runs 317, 634, then 951 % 900 = 51. The ages go round from 0
  // to 8 seconds.
  second += 1;
  const now = Date.now();
  const { self } = madeCrewView();
  const crew = madeCrewView({
    at: now,
    self: { ...self, name: "Ann", account: "0" },
    crew: madeOwnCrew({ anyPathUp: true }),
    members: Array.from({ length: DEVICES - 1 }, (_, i) =>
      madeMember(`device ${i}`, {
        ...{ name: `Sailor ${i % PEOPLE}`, account: String(i % PEOPLE), label: `Phone ${i}` },
        ...{ path: i % 3 ? "lan" : "relay", quietMs: (second * 317) % 900, live: true },
        fix: {
          lat: 46.8 + second * 1e-5,
          lon: -29.9,
          acc: 5,
          hdg: null,
          spd: null,
          fixAt: now,
          ageMs: ((second + i) % 9) * 1000,
        },
      }),
    ),
  });
  // Only the crew is filled in, hence the cast.
  return { crew } as unknown as WatchState;
}

let replaced = 0;
new MutationObserver((changes) => {
  for (const { addedNodes, removedNodes } of changes) {
    // Text nodes are left out, as a changed text is expected. An element put in place of another
    // counts twice, once removed and once added.
    replaced += [...addedNodes, ...removedNodes].filter((node) => node instanceof Element).length;
  }
}).observe(document.body, { subtree: true, childList: true });

const page = {
  /** What one new view costs until it is drawn and laid out, and how many elements came and went. */
  take: () =>
    new Promise<{ readonly ms: number; readonly replaced: number }>((resolve) => {
      // Made before the clock starts, so that its cost is not counted.
      const next = view();
      let drawnFrom = 0;
      // The list is drawn between these two.
      queueFrameJob(() => {
        drawnFrom = performance.now();
      });
      const toldAt = performance.now();
      tellState(next);
      // Telling is timed apart from drawing, which leaves out the wait for the frame. If telling
      // takes 0.5 ms and the two jobs are 2.5 ms apart, the result is 3 ms.
      const toldMs = performance.now() - toldAt;
      queueFrameJob(() => {
        // Asking for a size makes the browser lay out at once, so that the layout falls within the
        // measured time.
        document.body.getBoundingClientRect();
        const ms = toldMs + performance.now() - drawnFrom;
        // The observer hears of the changes after this job.
        setTimeout(() => {
          resolve({ ms, replaced });
          // Back to 0 for the next view. Whatever changed before the first take, such as the
          // opening of the panel, is counted in that one.
          replaced = 0;
        });
      });
    }),
};
declare global {
  interface Window {
    crewList: typeof page;
  }
}
// Told before the panel opens, so that it opens with a crew to show.
tellState(view());
panel.open();
// Set last: the benchmark waits for this name and then begins at once.
window.crewList = page;
