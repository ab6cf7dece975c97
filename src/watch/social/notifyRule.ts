// The one rule that every notification of the core passes: the account's switches, and this device's own.
import { isRecord, type JsonRecord } from "../../json.ts";
import type { CoreHost } from "../context.ts";
import type { NotifyRulePart } from "../core/partContracts.ts";
import type { CoreCommand } from "../input.ts";
import type { CoreRequest } from "../request.ts";
import { storedJson } from "../storedJson.ts";

export const NOTIFY_SWITCHES = [
  "messages",
  "crew",
  "comments",
  "flotillas",
  "requests",
  "places",
  "postsNearby",
  "nearYou",
] as const;
export type NotifySwitch = (typeof NOTIFY_SWITCHES)[number];

type Switches = Readonly<Record<NotifySwitch, boolean>> & {
  /** This device shows notifications. */
  readonly device: boolean;
};

const STORE_KEY = "notify.prefs";

/** By how a notification's key begins. The battery's and others that begin otherwise are always shown. */
const KINDS: readonly (readonly [start: string, kind: NotifySwitch])[] = [
  ["d:", "messages"],
  ["c:", "crew"],
  ["f:", "flotillas"],
  ["p:", "comments"],
  ["post-near:", "postsNearby"],
  ["near:", "nearYou"],
];

export const notifyKind = (key: string): NotifySwitch | null =>
  KINDS.find(([start]) => key.startsWith(start))?.[1] ?? null;

/** Null: it is not shown. `pushed`: the server tells the account's devices of the same. */
function notifyRule(request: CoreRequest, switches: Switches): CoreRequest | null {
  const { key } = request;
  if (typeof key !== "string" || key === "") return null;
  const kind = notifyKind(key);
  if (kind === null) return request;
  if (!switches.device || !switches[kind]) return null;
  return kind === "postsNearby" || kind === "nearYou" ? request : { ...request, pushed: true };
}

export class NotifyRule implements NotifyRulePart {
  private switches: Switches | null = null;

  command(host: CoreHost, command: CoreCommand): void {
    if (command.type !== "notify.prefs") return;
    this.switches = withChanges(this.load(host), command);
    host.kvPut(STORE_KEY, JSON.stringify(this.switches));
  }

  on(host: CoreHost, kind: NotifySwitch): boolean {
    const switches = this.load(host);
    return switches.device && switches[kind];
  }

  apply(host: CoreHost, request: CoreRequest): CoreRequest | null {
    return notifyRule(request, this.load(host));
  }

  private load(host: CoreHost): Switches {
    this.switches ??= withChanges(ALL_ON, storedJson(host, STORE_KEY));
    return this.switches;
  }
}

const ALL_ON = Object.fromEntries([...NOTIFY_SWITCHES, "device"].map((name) => [name, true])) as Switches;

/** Whatever is no yes or no changes nothing. */
function withChanges(switches: Switches, changes: unknown): Switches {
  const said: JsonRecord = isRecord(changes) ? changes : {};
  return Object.fromEntries(
    Object.entries(switches).map(([name, on]) => [name, typeof said[name] === "boolean" ? said[name] : on]),
  ) as Switches;
}
