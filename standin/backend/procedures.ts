// The procedures that the page calls at its start. Lists whose subject is not built yet are truly empty; everything else
// that is not here does not exist.
import { parseContacts } from "../../src/contacts.ts";
import { isRecord, type JsonRecord } from "../../src/json.ts";
import type { Accounts, Caller } from "./accounts.ts";
import { badRequest, notThere } from "./refusal.ts";

interface Procedure {
  /** Others are not handed in. */
  readonly takes: readonly string[];
  readonly run: (args: JsonRecord, caller: Caller, accounts: Accounts) => unknown;
}

const answering = (takes: readonly string[], answer: unknown): Procedure => ({ takes, run: () => answer });

const PUSH_SWITCHES = "messages crew comments flotillas requests places posts_nearby near_you".split(" ");
const DEVICES_MAX = 20;
const DEVICE_FIELDS = ["p_device", "p_platform", "p_endpoint", "p_p256dh", "p_auth", "p_words"];

const PROCEDURES = new Map<string, Procedure>([
  ["my_boat_settings", answering(["p_vessels"], [])],
  ["places_index", answering([], { built: null, cells: {}, flags: { sailor_places_need_chart: false } })],
  ["my_blocks", answering([], [])],
  ["my_contributions", answering(["p_kind"], [])],
  ["my_lists", answering([], [])],
  ["friend_requests", answering([], { in: [], out: [] })],
  ["followed_people", answering([], [])],
  ["my_flotillas", answering([], [])],
  [
    "social_sync",
    answering(["p_device", "p_run", "p_chart", "p_near"], { shared: [], chart: [], near: [], follow: [], follows: [] }),
  ],
  ["chat_threads", answering(["p_before", "p_before_id", "p_n"], [])],
  ["chat_since", answering(["p_after", "p_after_id", "p_n"], { reads: [], messages: [] })],
  ["call_rings_open", answering([], [])],
  ["notices", answering([], [])],
  ["notices_read", answering(["p_ids"], null)],
  ["push_prefs", { takes: [], run: (_, caller) => pushPrefs(caller) }],
  ["push_prefs_set", { takes: ["p_prefs"], run: setPushPrefs }],
  ["push_register", { takes: DEVICE_FIELDS, run: registerDevice }],
  [
    "push_unregister",
    {
      takes: ["p_device"],
      run({ p_device: device }, { account }, accounts) {
        if (typeof device === "string") delete account.pushDevices[device];
        accounts.save();
        return null;
      },
    },
  ],
  [
    "set_my_contacts",
    {
      takes: ["p_methods", "p_emergency"],
      run({ p_methods: methods, p_emergency: emergency }, { account }, accounts) {
        account.contacts = parseContacts({ methods, emergency });
        accounts.save();
        return null;
      },
    },
  ],
  [
    "delete_my_account",
    {
      takes: [],
      run(_, caller, accounts) {
        accounts.delete(caller);
        return null;
      },
    },
  ],
]);

export function callProcedure(name: string, args: unknown, caller: Caller, accounts: Accounts): unknown {
  const procedure = PROCEDURES.get(name);
  if (!procedure) throw notThere(`Function ${name}`);
  if (!isRecord(args)) throw badRequest("The arguments are no record");
  const taken = procedure.takes.filter((field) => Object.hasOwn(args, field)).map((field) => [field, args[field]]);
  return procedure.run(Object.fromEntries(taken), caller, accounts);
}

const pushPrefs = ({ account }: Caller): object =>
  Object.fromEntries(PUSH_SWITCHES.map((name) => [name, !account.pushOff.includes(name)]));

function setPushPrefs({ p_prefs: prefs }: JsonRecord, caller: Caller, accounts: Accounts): object {
  if (!isRecord(prefs)) throw badRequest("p_prefs is no record");
  const { pushOff } = caller.account;
  for (const name of PUSH_SWITCHES) {
    const at = pushOff.indexOf(name);
    if (prefs[name] === false && at < 0) pushOff.push(name);
    if (prefs[name] === true && at >= 0) pushOff.splice(at, 1);
  }
  accounts.save();
  return pushPrefs(caller);
}

/** It is kept, and nothing is ever sent to it. */
function registerDevice(args: JsonRecord, { account }: Caller, accounts: Accounts): null {
  const { p_device: device, p_platform: platform, p_endpoint: endpoint, p_p256dh, p_auth, p_words: words } = args;
  const isUuid = typeof device === "string" && /^[0-9a-f-]{36}$/.test(device);
  if (!isUuid || typeof platform !== "string" || typeof endpoint !== "string")
    throw badRequest("Not a device", "23502");
  const devices = account.pushDevices;
  const textOf = (value: unknown) => (typeof value === "string" ? value : null);
  devices[device] = { platform, endpoint, p256dh: textOf(p_p256dh), auth: textOf(p_auth), words };
  const [oldest] = Object.keys(devices);
  if (Object.keys(devices).length > DEVICES_MAX && oldest !== undefined) delete devices[oldest];
  accounts.save();
  return null;
}
