// The sign-in gate with an account, an application and a phone that the test plays.
import { SignInGate } from "../../../page/start/signInGate.ts";
import { showStartFailure } from "../../../page/start/startFailure.ts";
import { account } from "../../../src/i18n/en/account.ts";
import { ops } from "../../../src/i18n/en/ops.ts";
import { useEnglish } from "../../../src/i18n/index.ts";

useEnglish([account, ops]);

const hearers = new Set<() => void>();
const snapshot: { user: string | null; sessionLost: boolean } = { user: null, sessionLost: false };
/**
 * An empty stand-by until the promise below hands over its `resolve`. That happens while the
 * gate's arguments are built, so the real one is in place before `window.gate` is published.
 */
let ready = () => {};
let active = false;
let watchChanged = () => {};

const stage = {
  mounts: 0,
  failsWith: null as string | null,

  set(changes: Partial<typeof snapshot>): void {
    // The object is changed in place because the gate holds this very object; a new one would not
    // reach it.
    Object.assign(snapshot, changes);
    for (const hear of hearers) hear();
  },

  // The arrow looks up `ready` at the time of the call. Naming the variable directly would keep
  // the empty function it holds at this point.
  ready: () => ready(),

  setWatch(on: boolean): void {
    active = on;
    watchChanged();
  },
};

const application = document.createElement("button");
application.textContent = "Application";

const gate = new SignInGate({
  account: {
    snapshot,
    ready: new Promise<void>((resolve) => {
      ready = resolve;
    }),
    subscribe(changed) {
      hearers.add(changed);
      return () => hearers.delete(changed);
    },
  },
  async mountApp() {
    // Counted before the possible throw, so failed starts show in `mounts` as well.
    stage.mounts++;
    if (stage.failsWith !== null) throw new Error(stage.failsWith);
    document.body.append(application);
    return {
      active: () => active,
      subscribe(changed) {
        watchChanged = changed;
      },
    };
  },
  signInForm() {
    const field = document.createElement("input");
    field.setAttribute("aria-label", "Email");
    return field;
  },
  startFailed: showStartFailure,
  // The name contains markup on purpose: the test looks for these characters as plain text.
  friendName: async () => "Ana <b>",
});
document.body.append(gate.root);

declare global {
  interface Window {
    gate: typeof stage;
  }
}

window.gate = stage;
