// The crew's devices by the people who have them.
import { compareNames } from "../../../src/i18n/nameOrder.ts";
import type { CrewRoster } from "./crewRoster.ts";

export interface CrewGroup {
  /** The account, or "device:" and the id of a device that is signed in to none. */
  readonly key: string;
  readonly account: string | null;
  readonly name: string;
  readonly devices: readonly string[];
}

/** This device's people first, then the captain's, then the other accounts, and last who is signed in to none. */
export function crewGroups(
  roster: CrewRoster,
  accountName: (account: string, devices: readonly string[]) => string,
): CrewGroup[] {
  const byKey = new Map<string, string[]>();
  for (const id of roster.ids) {
    const key = roster.account(id) ?? `device:${id}`;
    byKey.set(key, [...(byKey.get(key) ?? []), id]);
  }
  const deviceRank = (id: string) => (id === roster.selfId ? 0 : id === roster.captain ? 1 : 2);
  const groups = [...byKey].map(([key, ids]): CrewGroup => {
    const devices = ids.toSorted(
      (a, b) => deviceRank(a) - deviceRank(b) || compareNames(roster.device(a), roster.device(b)),
    );
    const first = devices[0] as string;
    const account = roster.account(first);
    return { key, account, devices, name: account === null ? roster.person(first) : accountName(account, devices) };
  });
  const rank = ({ account, devices }: CrewGroup) => {
    if (devices.includes(roster.selfId)) return 0;
    if (account === null) return 3;
    return devices.includes(roster.captain ?? "") ? 1 : 2;
  };
  const firstDevice = ({ devices }: CrewGroup) => roster.device(devices[0] ?? "");
  return groups.sort(
    (a, b) =>
      rank(a) - rank(b) ||
      compareNames(a.name, b.name) ||
      (a.account ?? "").localeCompare(b.account ?? "") ||
      compareNames(firstDevice(a), firstDevice(b)),
  );
}
