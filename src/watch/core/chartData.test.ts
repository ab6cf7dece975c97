// The whole core fetches the chart data about the boat while she is watched.
import { expect, it } from "vitest";
import { OBJECTS } from "../../../standin/data/area.ts";
import { sampleData } from "../../../standin/data/sampleData.ts";
import { MadeClock } from "../../../test/made/madeClock.ts";
import { fileAnswer, type ServedFiles } from "../../../test/made/madeDataHost.ts";
import { MadeDevice } from "../../../test/made/madeDevice.ts";
import { API_ROOT } from "../../data/bathymetry/dataRoots.ts";

it("land and hazards are known within a minute of the first fix, and after a restart without the network", () => {
  const clock = new MadeClock(5_000);
  const { lat, lon } = OBJECTS.tarRock;
  // Plays both the boat lying still and the data host: every second one fix, then an answer to
  // each web request the device has made.
  const lie = (device: MadeDevice, files: ServedFiles, seconds: number) => {
    for (let i = 0; i < seconds; i += 1) {
      device.receive({ kind: "fix", source: "gps", lat, lon, fixTime: clock.now(), acc: 4, speed: 0 });
      // splice empties the list, so no request is answered twice. The rest of the URL after the
      // API root and its slash is the key of the served file.
      for (const { kind, id, url } of device.requests.splice(0)) {
        if (kind !== "http") continue;
        device.receive({ kind: "fetched", id, ...fileAnswer(files.get(`${url}`.slice(API_ROOT.length + 1))) });
      }
      clock.pass(1_000);
    }
    // The latest row counts, since the window may be logged more than once on the way.
    return device.log.filter((row) => row.kind === "hazard-window").at(-1);
  };
  const known = { action: "whole", ids: ["standin-enc:tar-rock"] };
  const device = new MadeDevice(clock);
  device.command("anchor.settings", { hazardNotices: true });
  expect(lie(device, sampleData(), 60)).toMatchObject(known);
  expect(device.state?.aboard).toMatchObject({ grounds: { self: "water" } });
  const again = device.restart();
  // With no files to serve, the hazards can come only from what the first run left on the device,
  // and within five seconds.
  expect(lie(again, new Map(), 5)).toMatchObject(known);
  // Both logs are searched, so a fault that the restart got over still fails the test.
  const troubles = [...device.log, ...again.log].filter(({ kind }) => /error|failed/.test(kind));
  expect(troubles).toEqual([]);
}, 120_000);
