// Joins the recording of positions: into this device's history, and from there into the account.
import { accountStore } from "../model/account/accountStore.ts";
import { keepHistory } from "../model/position/historySteps.ts";
import type { PageParts } from "./pageParts.ts";

/**
 * Positions pass through two stores: `ownHistory` takes them on this device, and `track` is told
 * which account they belong to.
 */
export function joinTrackRecords({ records, positions, settings, crew, watch: { core } }: PageParts): void {
  const { track, ownHistory } = records;
  const account = () => accountStore.snapshot.user?.id ?? null;
  const takeAccount = () => track.setAccount(account()).catch((error) => console.warn("tracks of the account:", error));
  // Later sign-ins and sign-outs come through the subscription; the call below hands over the
  // account as it stands at the start, with null for signed out.
  accountStore.subscribe(() => void takeAccount());
  void takeAccount();
  // An empty id means no device yet, so the history gets null. An empty label falls back to the
  // name.
  crew.subscribe(({ self: { id, label, name } }) =>
    ownHistory.setDevice(id === "" ? null : { id, name: label || name }),
  );
  // The boat and the state ashore are passed as functions, so they can be read afresh whenever
  // they are asked for.
  keepHistory(positions, ownHistory, {
    vesselId: () => settings.vessels.active?.id ?? null,
    ashore: () => core.watchState?.aboard?.ashore ?? null,
    boatRead: () => {},
  });
}
