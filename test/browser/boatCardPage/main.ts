// The open card of a friend's boat, which hears a new position and a new sample of her instruments every second.
import { PageLayout } from "../../../page/layout/pageLayout.ts";
import { TaskPanel } from "../../../page/layout/tasks.ts";
import { queueFrameJob } from "../../../page/run/frameJobs.ts";
import { BoatCard } from "../../../page/screens/social/boatCard/boatCard.ts";
import { boatCardSocial, sharedBoatFacts } from "../../../page/screens/social/boatCard/boatCardFacts.ts";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { parseBoatProfile } from "../../../src/social/boatProfile.ts";
import { parseBoatSampleRow } from "../../../src/social/boatSample.ts";
import { parseLiveBoatRow } from "../../../src/social/liveBoat.ts";
import { Listeners } from "../../../storage/listeners.ts";

useEnglish(Object.values(NAMESPACES));

/**
 * The picture is held in the address itself, so images load without a server.
 */
const PIXEL = "data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=";
const people = ["Ben", "Eve", "Cara"].map((name) => ({ id: name, name, photo: `face of ${name}` }));
const friends = new Map(people.map(({ id, name }) => [id, name]));

/**
 * Drives everything that changes. It goes on counting when the card is opened again.
 */
let second = 0;
/** All of it is read anew, as from an answer of the backend. */
function facts(id: string) {
  const now = Date.now();
  const at = { lon: -30 + second * 1e-4, lat: 46.8 };
  const fixed_at = new Date(now).toISOString();
  // The values wrap round but differ from one second to the next: at second 6 the speed is 8, at
  // second 7 it is 2 again, while the depth below goes from 10 to 11.
  const row = { ...at, vessel_id: id, name: "Gannet", fixed_at, speed: 2 + (second % 7), heading: second % 360 };
  const boat = parseLiveBoatRow({ ...row, friend_ids: [...friends.keys()], crew: [...friends.values()] }, now);
  const photos = ["bow", "stern", "saloon"];
  const profile = parseBoatProfile({ name: "Gannet", about: "Oak on oak", photos, people, journey: true });
  const sample = { vessel_id: id, sample_at: fixed_at, depth_below_transducer_m: 4 + (second % 9) };
  if (!boat) throw new Error("no boat");
  const social = boatCardSocial(boat, { profile, read: "ok", friends, own: null });
  return sharedBoatFacts(boat, social, parseBoatSampleRow(sample), now);
}

/**
 * The card is given this as the one source it follows. `tell()` makes it ask `factsOf` again,
 * which reads a new position and sample.
 */
const heard = new Listeners<void>();
const card = new BoatCard({
  ...{ tasks: new TaskPanel(new PageLayout(document.body)), factsOf: ({ id }) => facts(id) },
  follows: [(changed) => heard.add(changed)],
  ...{ shown() {}, openPerson() {}, openBoat() {}, message() {}, readProfile() {}, openJourney() {}, openHistory() {} },
  ...{ openTagged() {}, markOf: () => "friend", tagged: () => [], log: () => null },
  ownActions: () => ({ sharing: null, openSharing() {}, move: null, archive: null }),
});

/**
 * Text and elements without an image don't count. An element that holds several images counts
 * once.
 */
const hasPhoto = (node: Node): boolean =>
  node instanceof Element && (node.matches("img") || !!node.querySelector("img"));
let replaced = 0;
// Notices photos that are replaced even when the card looks the same afterwards. A changed `src`
// counts as one; a photo taken out and put back counts as two, once for each change.
new MutationObserver((changes) => {
  for (const { type, addedNodes, removedNodes } of changes) {
    replaced += type === "attributes" ? 1 : [...addedNodes, ...removedNodes].filter(hasPhoto).length;
  }
}).observe(document.body, { subtree: true, childList: true, attributeFilter: ["src"] });

/**
 * The timeout inside the frame job puts the answer off to a later task, when the jobs of that
 * frame have run and the observer has been told of their changes.
 */
const drawn = () => new Promise<void>((resolve) => queueFrameJob(() => setTimeout(resolve)));

const page = {
  /** Answers how many photos and faces show. */
  async open(isPage: boolean): Promise<number> {
    card.open({ id: "g", name: "Gannet" });
    const profile = [...document.querySelectorAll("button")].find(
      ({ textContent }) => textContent.trim() === "Open profile",
    );
    if (isPage) profile?.click();
    await drawn();
    // The names given as photos lead to no picture, so each image gets one that loads.
    for (const image of document.images) image.src = PIXEL;
    await drawn();
    // Opening the card and swapping the pictures were counted as well. The count starts from zero
    // once they have been drawn.
    replaced = 0;
    return document.images.length;
  },
  /** One second more. Answers what she shows, and how many photos and faces came, went or were loaded anew. */
  async hear(): Promise<{ readonly words: string; readonly replaced: number }> {
    second += 1;
    heard.tell();
    await drawn();
    // `replaced` isn't set back here: it is the sum since the card was opened, so one lost photo
    // shows in every later answer too.
    return { words: document.body.textContent, replaced };
  },
};
declare global {
  interface Window {
    boatCard: typeof page;
  }
}
window.boatCard = page;
