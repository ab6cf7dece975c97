/*
 * Plays the host, the owner and the members against one `CameraShare`, and checks what it asks of
 * the host and sends to members. Requests gather in the step `c` and messages in `sent`; reading
 * them with `splice` empties them, so the next expectation sees only what came later. Host reports
 * change what can be streamed, while lost members and overdue answers are dealt with in `sync`.
 */
import { beforeEach, describe, expect, it, test } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { Vault } from "../identity/vault.ts";
import { CameraShare } from "./cameraShare.ts";
import { privateCandidatesOnly } from "./privateCandidates.ts";

/**
 * The blank in `bad id` fails the id pattern and drops that camera, yet `c3` keeps the number of
 * its place in the list, 3. `REAR 0` is named by the side its label tells.
 */
const CAMERAS = [{ id: "c1", label: "REAR 0" }, { id: "bad id" }, { id: "c3" }];
const OFFERED = [
  { id: "c1", label: "Back camera", facing: "back" },
  { id: "c3", label: "Camera 3" },
];
/**
 * One member more than the four streams sent at once, so the last is told `busy`.
 */
const CREW = ["v1", "v2", "v3", "v4", "v5"];

let c: MadeStep;
let share: CameraShare;
let sent: (readonly [to: string, body: object])[];

beforeEach(() => {
  c = new MadeStep();
  sent = [];
  share = new CameraShare(new Vault(c), (_, to, body) => sent.push([to, body]));
});

const host = (event: string, fields: object = {}) => share.hostInput(c, { kind: "camera", event, ...fields });
const state = (fields: object = {}) => host("state", { on: true, cameras: CAMERAS, process: "up", ...fields });
const asked = () => c.requests.splice(0).map(({ kind, ...request }) => request);
const watch = (from: string, id = from, cam = "c1") => share.frame(c, from, { t: "watch", id, cam, sdp: "offer" });
const shared = () => {
  share.setShare(c, true);
  share.sync(c, CREW);
  state();
  asked();
};

it("offers the cameras that the host lists, once the owner wants it and there is a crew", () => {
  share.sync(c, null);
  share.setShare(c, true);
  share.sync(c, null);
  // The single `on: false` is from the first `sync`; without a crew the owner's wish asks nothing
  // new. The cell is undefined, not null, because the host has not reported yet.
  expect([asked(), share.view.waiting, share.cell]).toEqual([[{ on: false }], false, undefined]);
  share.sync(c, CREW);
  expect([asked(), share.view.waiting]).toEqual([[{ on: true }], true]);
  state();
  expect(share.view).toEqual({ on: true, cameras: OFFERED, problem: null, waiting: false });
  expect(share.cell).toEqual({ cameras: OFFERED, paused: false });
  share.setShare(c, false);
  share.sync(c, CREW);
  expect([asked(), share.cell]).toEqual([[{ on: false }], null]);
});

it("waits for the app where that must be opened first, and is off again where there is no camera", () => {
  shared();
  state({ process: "off" });
  expect([share.needsApp, share.cell]).toMatchObject([true, { paused: true }]);
  share.power({ front: true });
  share.sync(c, CREW);
  state({ process: "off" });
  // The first request is from `sync`, since the app came to the front while the process was off;
  // the second answers the next report, since an app in front may start it.
  expect(asked()).toEqual([{ on: true }, { on: true, start: true }]);
  state({ cameras: [] });
  expect([share.view.on, share.view.problem]).toEqual([false, "no-camera"]);
  share.sync(c, CREW);
  state({ on: false, cameras: [] });
  expect([asked(), share.view.problem]).toEqual([[{ on: false }], "no-camera"]);
  share.setShare(c, true);
  expect(share.view.problem).toBeNull();
});

it("starts a process that died once more, and not again within a minute", () => {
  shared();
  // Each step counts from the last death, not the last restart: 30,000 brings no restart but moves
  // the mark, and 60,001 after that does.
  for (const agoMs of [0, 30_000, 60_001]) {
    c.pass(agoMs);
    state({ ended: "died", process: "off" });
  }
  expect(asked()).toEqual([{ on: true }, { on: true }]);
});

describe("a stream", () => {
  it("is opened for a member, and ends with it, with another of it, and when the host does not answer", () => {
    shared();
    watch("v1", "s1");
    watch("v1", "s1");
    expect(asked()).toEqual([{ op: "open", id: "s1", to: "v1", camera: "c1", offer: "offer" }]);
    host("answer", { id: "s1", answer: "yes" });
    expect(sent.splice(0)).toEqual([["v1", { t: "answer", id: "s1", sdp: "yes" }]]);
    // A new id from the same member closes `s1` without telling the viewer; only `s2` still awaits
    // an answer, until 20,000.
    watch("v1", "s2");
    expect([asked().map(({ op, id }) => [op, id]), share.due()]).toEqual([
      [
        ["close", "s1"],
        ["open", "s2"],
      ],
      20_000,
    ]);
    share.sync(c.pass(20_000), CREW);
    expect(sent.splice(0)).toEqual([["v1", { t: "close", id: "s2", why: "failed" }]]);
    watch("v2", "s3");
    share.sync(c, ["v1"]);
    expect([asked().at(-1), sent]).toEqual([{ op: "close", id: "s3" }, []]);
  });

  it("is refused with the reason", () => {
    watch("v1");
    shared();
    watch("v1", "s1", "c9");
    for (const member of CREW) watch(member);
    // Without a `sync` the four streams stay open, yet `v5` hears `paused`, not `busy`: whether
    // the camera can stream is checked before the count.
    state({ process: "off" });
    watch("v5");
    expect(sent.map(([, body]) => "why" in body && body.why)).toEqual(["not-shared", "not-shared", "busy", "paused"]);
  });

  it("of a member tells the page only what was asked of that member", () => {
    share.watch(c, "v1", "s1", "c1", "offer");
    expect(sent.splice(0)).toEqual([["v1", { t: "watch", id: "s1", cam: "c1", sdp: "offer" }]]);
    const answer = { t: "answer", id: "s1", sdp: "yes" };
    expect([share.frame(c, "v2", answer), share.frame(c, "v1", { ...answer, id: "s2" })]).toEqual([null, null]);
    expect(share.frame(c, "v1", answer)).toEqual({ t: "cam-answer", id: "s1", answer: "yes" });
    // A reason that is not in the known list is told as `gone`. The first close forgets the
    // stream, so the second yields null.
    const close = { t: "close", id: "s1", why: "odd" };
    expect([share.frame(c, "v1", close), share.frame(c, "v1", close)]).toEqual([
      { t: "cam-close", id: "s1", why: "gone" },
      null,
    ]);
  });
});

test("only private addresses are offered", () => {
  const line = (address: string) => `a=candidate:1 1 udp 2122 ${address} 9 typ host`;
  const own = ["192.168.1.20", "10.0.0.5", "172.20.1.1", "169.254.3.3", "FE80::1", "fd12::1", "ab-1.local"];
  // 172.32 lies just past the private range, which ends with 172.31, and 256 is no valid octet.
  const others = ["172.32.0.1", "8.8.8.8", "10.1.1.256", "2001:db8::1", "evil.example"];
  const sdp = ["v=0", ...[...own, ...others].map(line), "a=end-of-candidates"];
  expect(privateCandidatesOnly(sdp.join("\n")).split("\r\n")).toEqual(["v=0", ...own.map(line), "a=end-of-candidates"]);
});
