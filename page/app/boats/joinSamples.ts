// Joins the readings of the boat's instruments that her crew, friends and flotillas see.
import { openKvStore } from "../../../storage/database.ts";
import { callBackend } from "../../backend/backendCall.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { SamplePublisher } from "../../model/boats/samplePublisher.ts";
import type { PageParts } from "../pageParts.ts";

/** A sign-in settles first. */
const ACCOUNT_MS = 500;

export function joinSamples({ boats, crew, watch: { core } }: PageParts): void {
  const account = () => accountStore.snapshot.user?.id ?? null;
  const publisher = new SamplePublisher({
    ...{ account, call: callBackend, queue: openKvStore("quillomarn-samples", globalThis.indexedDB) },
    vesselId: () => boats.vesselId,
    deviceId: () => crew.view.self.id,
    // Being aboard is not enough: the lease on that same boat must be this device's, so that two
    // devices on one boat do not both count as publisher.
    isPublisher: () => boats.list.some(({ id, lease }) => id === boats.vesselId && lease.mine),
  });
  // A watch state without instruments is passed over and leaves the publisher as it was.
  core.onWatchState((state) => state.instruments && publisher.observe(state.instruments));
  addEventListener("online", () => publisher.kick(0));
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") publisher.kick(0);
  });
  accountStore.afterAccountExit(() => publisher.dropQueue());
  // Holds the last account that was signed in, not the present one: signing out does not clear it.
  // From "ann" to null and back to "ann" nothing is dropped here; from "ann" to null to "bob" the
  // queue is dropped, so that her readings do not go out under his account. From null to a first
  // account the queue stays.
  let known = account();
  accountStore.subscribe(() => {
    const now = account();
    if (now !== null && now !== known) {
      if (known !== null) void publisher.dropQueue();
      known = now;
    }
    // Runs on each change of the account store, also where the account stayed the same.
    publisher.kick(ACCOUNT_MS);
  });
}
