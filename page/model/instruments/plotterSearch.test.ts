// What a search finds, and what it does with it: nobody is connected to a neighbour's plotter.
import { expect, test, vi } from "vitest";
import { type NmeaSettings, nmeaLinkSettings } from "../../../src/nmea/connectionSettings.ts";
import { busSentences, gpsSentences, MadeBoat, sentence } from "../../../test/made/madeBoat.ts";
import { discoverNmeaNetwork, type FoundSource, type NetworkFindings } from "./networkSearch.ts";
import { type ChosenSource, PlotterSearch, type SearchReason } from "./plotterSearch.ts";

// Vitest lifts this above the imports, so PlotterSearch already gets the empty logger and no
// search here writes to the alarm log.
vi.mock("../../../storage/alarmLog/alarmLog.ts", () => ({ logAlarmRow: () => {} }));

const position = gpsSentences.rmc(new MadeBoat({ lat: 50, lon: -5 }).at(0), 0);
/**
 * AIS reports of other vessels come as !AIVDM: a source that sends just these has no data of the
 * boat itself.
 */
const OTHERS = sentence("!AIVDM,1,1,,A,13aG?P0P00PD;88MD5MTDww@2<0L,0", "!");

test("plotters, gateways and servers are told apart, and the configured one is left out", async () => {
  const asked: unknown[] = [];
  // The first text starts with a broken line and ends in the middle of one, as a stream does that
  // is joined at a random moment; the whole lines between must be enough. The HTTP answer at .30
  // is no source and must drop out.
  const answered = [
    { host: "192.168.1.20", port: 10110, text: `half a line*00\r\n${position}\r\n${busSentences.dpt(4)}\r\n$GPR` },
    { host: "192.168.1.9", port: 10110, text: `${OTHERS}\r\n` },
    { host: "192.168.1.30", port: 10110, text: "HTTP/1.1 400 Bad Request\r\n\r\n" },
    { host: "192.168.1.20", port: 2000, text: `${position}\r\n` },
  ];
  const bridge = {
    // A /24 has the host addresses .1 to .254. Without .5, to which the excluded name resolves,
    // 253 remain to be swept.
    lanLink: async () => ({ ip: "192.168.1.77", prefix: 24 }),
    resolveHost: async () => ({ address: "192.168.1.5" }),
    sweep: async (options: unknown) => {
      asked.push(options);
      return { answered };
    },
    browseDnsSd: async ({ serviceType }: { readonly serviceType?: unknown } = {}) => {
      const isServer = serviceType === "_signalk-http._tcp";
      return { services: isServer ? [{ name: "Boat", host: "192.168.1.8", port: 3000 }] : [] };
    },
    // The first datagram is no JSON and must be passed over; the second gives its serial to both
    // ports at .20.
    listenBeacons: async () => ({ datagrams: ["?", '{"IP":"192.168.1.20","SerialNumber":"S1"}'] }),
  };
  // Of these ports the repeated 2000 and the 0 are left out, so the sweep is asked for 2000 and
  // 10110.
  const search = {
    exclude: "plotter.local",
    port: 2000,
    ports: [2000, 10110, 2000, 0],
    dnsSdMs: 1,
    connectMs: 1,
    nmeaMs: 1,
  };
  const found = await discoverNmeaNetwork(bridge, search);
  expect(asked).toMatchObject([{ ports: [2000, 10110] }]);
  const { hosts } = asked[0] as { readonly hosts: string[] };
  expect([hosts.length, hosts[0], hosts.includes("192.168.1.5")]).toEqual([253, "192.168.1.1", false]);
  // The order is by number: as text, .20 would come before .9. The host .20 answered on two ports
  // and is named once.
  expect(found).toMatchObject({ subnet: "192.168.1.0/24", hosts: ["192.168.1.9", "192.168.1.20"] });
  expect(found.sources.map(({ name, boatData = false, serial }) => [name, boatData, serial])).toEqual([
    ["NMEA TCP 192.168.1.20:2000", true, "S1"],
    ["NMEA TCP 192.168.1.9:10110", false, undefined],
    ["NMEA TCP 192.168.1.20:10110", true, "S1"],
    ["Boat 192.168.1.8:3000", false, undefined],
  ]);
});

const source = (host: string, more: Partial<FoundSource> = {}): FoundSource => ({
  ...{ mode: "tcp", host, port: 10110, name: `NMEA TCP ${host}:10110`, type: "NMEA TCP", boatData: true },
  ...more,
});
const [A, B] = [source("10.0.0.1", { serial: "A" }), source("10.0.0.2")];
const { boatData: _boatData, ...AIS_ONLY } = source("10.0.0.3");

/**
 * The settings stay as given whatever is chosen or saved, and the lists just gather the calls. An
 * Error as `findings` makes the scan fail.
 */
function madeSearch(
  settings: Partial<NmeaSettings>,
  findings: NetworkFindings | Error,
  liveName: string | null = null,
) {
  const chosen: ChosenSource[] = [];
  const host = {
    canScanSubnet: true,
    scan: vi.fn(async () => {
      if (findings instanceof Error) throw findings;
      return findings;
    }),
    plotterSerial: vi.fn(async (): Promise<string | undefined> => "S7"),
  };
  const saved: string[] = [];
  const search = new PlotterSearch(host, {
    settings: () => nmeaLinkSettings(settings),
    liveName: () => liveName,
    choose: (one) => chosen.push(one),
    saveSerial: (serial) => saved.push(serial),
    listDevices: () => {},
    changed: () => {},
  });
  return { search, host, chosen, saved };
}

const HOME = { enabled: true, host: "10.0.0.9", plotterNetwork: "home" } as const;

// The last column is the host that is connected to; undefined means that nothing is chosen and the
// sources are offered. With the instruments off, a search from the settings still runs because no
// host is set, but pick takes nothing by itself.
test.each<readonly [string, Partial<NmeaSettings>, SearchReason, readonly FoundSource[], string | undefined]>([
  ["the only boat there is, before any was chosen", { enabled: true }, "network", [B, AIS_ONLY], "10.0.0.2"],
  ["neither of two boats", { enabled: true }, "network", [A, B], undefined],
  ["nothing that only tells of others", { enabled: true }, "network", [AIS_ONLY], undefined],
  ["the remembered plotter among others", { ...HOME, plotterSerial: "A" }, "timer", [B, A], "10.0.0.1"],
  ["no other than the remembered plotter", { ...HOME, plotterSerial: "Z" }, "manual", [B], undefined],
  ["the only boat on the known Wi-Fi", HOME, "network", [B], "10.0.0.2"],
  ["a neighbour on another Wi-Fi: not by itself", { ...HOME, plotterNetwork: "x" }, "network", [B], undefined],
  ["the only boat, when the user searches", { ...HOME, plotterNetwork: "x" }, "manual", [B], "10.0.0.2"],
  ["nothing while the instruments are off", { enabled: false }, "settings", [B], undefined],
])("%s", async (_, settings, reason, sources, host) => {
  const { search, chosen } = madeSearch(settings, { port: 10110, hosts: [], subnet: "10.0.0.0/24", sources });
  // Puts the device on the Wi-Fi `home`. Before this the schedule knows no network, and a stored
  // plotterNetwork could not match it.
  search.schedule.takeNetwork({ network: "home" });
  await search.run(reason);
  // A finished search may arm a timer for the next one, which would outlive the test.
  search.schedule.clear();
  expect(chosen.map((one) => one.host)).toEqual(host === undefined ? [] : [host]);
  expect(search.offers).toEqual(host === undefined ? sources : []);
});

test("what is said of a search", async () => {
  const none = { port: 10110, hosts: [], sources: [] };
  const said = async (settings: Partial<NmeaSettings>, findings: NetworkFindings | Error, live?: string) => {
    const { search } = madeSearch(settings, findings, live ?? null);
    await search.run("manual");
    search.schedule.clear();
    return search.status?.text;
  };
  expect(await said({}, none)).toBe("Not on a Wi-Fi network.");
  expect(await said({}, { ...none, subnet: "a" })).toBe("No plotter found on this Wi-Fi");
  expect(await said({ host: "b" }, { ...none, subnet: "a" })).toBe("No other plotter found on this Wi-Fi");
  const two = { ...none, subnet: "a", sources: [A, B] };
  expect(await said({}, two)).toBe("Found: NMEA TCP at 10.0.0.1:10110, NMEA TCP at 10.0.0.2:10110");
  expect(await said({}, { ...two, sources: [B] })).toBe("Found the plotter at 10.0.0.2. Connecting…");
  expect(await said({}, new Error("x"))).toMatch(/^The plotter search didn’t work/);
  // A live connection ends a manual run before the scan, so the two boats are not mentioned.
  expect(await said({}, two, "the plotter")).toBe("Connected to the plotter");
});

test("an answer that comes after the network changed counts for nothing", async () => {
  const { search, chosen } = madeSearch({}, { port: 1, hosts: [], subnet: "a", sources: [B] });
  search.schedule.takeNetwork({ network: "home" });
  // Runs as far as the scan's await with the epoch of `home`. The next line raises the epoch
  // before the answer is handled, so ended sees two different epochs and drops B.
  const run = search.run("manual");
  search.schedule.takeNetwork({ network: "marina" });
  await run;
  expect([chosen, search.offers]).toEqual([[], []]);
});

test("a plotter's serial is asked for once, and not when it is known", async () => {
  const { search, host, saved } = madeSearch({ host: "10.0.0.1" }, new Error());
  await search.rememberSerial();
  // The saved serial does not reach these settings, so what stops the second call is the
  // five-minute pause for the same host.
  await search.rememberSerial();
  expect([host.plotterSerial.mock.calls.length, saved]).toEqual([1, ["S7"]]);
  const known = madeSearch({ host: "10.0.0.1", plotterSerial: "A" }, new Error());
  await known.search.rememberSerial();
  expect(known.host.plotterSerial).not.toHaveBeenCalled();
});
