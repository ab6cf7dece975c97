// A crew on this computer alone: the stand-in backend with its relay, the sample boat, and devices that are built
// background services.
import { randomInt } from "node:crypto";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { CORE_ENGLISH } from "../src/i18n/coreEnglish.ts";
import { useEnglish } from "../src/i18n/index.ts";
import { BackendServer } from "../standin/backend/server.ts";
import { SampleBoat } from "../standin/boat/sampleBoat.ts";
import { HERE } from "../standin/localServer.ts";
import { buildScript } from "./buildScript.ts";
import { CrewDevice } from "./crewDevice.ts";

useEnglish(CORE_ENGLISH);

export interface LocalCrewOptions {
  /** Keeps everything. */
  readonly folder: string;
  /** The first one is connected to the boat's instruments, the others have a GPS of their own. */
  readonly names?: readonly string[];
  readonly tell?: (name: string, text: string) => void;
}

export class LocalCrew {
  readonly backend: BackendServer;
  readonly boat: SampleBoat;
  readonly devices: ReadonlyMap<string, CrewDevice>;

  private constructor(backend: BackendServer, boat: SampleBoat, devices: ReadonlyMap<string, CrewDevice>) {
    this.backend = backend;
    this.boat = boat;
    this.devices = devices;
  }

  static async start({ folder, names = ["ada", "ben"], tell = () => {} }: LocalCrewOptions): Promise<LocalCrew> {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const backend = await BackendServer.start({ folder: join(folder, "backend") });
    const boat = await SampleBoat.start();
    // The relay's address is part of a build.
    process.env.QM_RELAY_URL = `${backend.origin.replace("http", "ws")}/v1`;
    const script = await buildScript("service", join(folder, "built"));
    const addresses = ownAddresses(names.length);
    const made = names.map((name, i) => {
      const device = new CrewDevice({
        ...{ name, script, folder, backend },
        address: addresses[i] ?? HERE,
        boatAt: () => boat.boat.at(Date.now()),
        ...(i === 0 && { instrumentsPort: boat.sentences.port }),
        tell: (text) => tell(name, text),
      });
      return [name, device] as const;
    });
    for (const [, device] of made) {
      await device.start();
      await device.signIn();
    }
    return new LocalCrew(backend, boat, new Map(made));
  }

  /** Does what was typed. Answers what to print. */
  async type(line: string): Promise<string> {
    const [, name = "", rest = ""] = /^\s*(\S*)\s*(.*?)\s*$/.exec(line) ?? [];
    const device = this.devices.get(name);
    if (device) return device.type(rest);
    if (name === "lan" && (rest === "on" || rest === "off")) {
      for (const each of this.devices.values()) each.turnLan(rest === "on");
      return `The boat's network is ${rest}.`;
    }
    return this.backend.command(line) ?? this.boat.command(line);
  }

  async close(): Promise<void> {
    await Promise.all([...this.devices.values()].map((device) => device.close()));
    await Promise.all([this.backend.close(), this.boat.close()]);
  }
}

/**
 * One for each device, as aboard: of several devices at one address only one or two are reached. Others that run on this
 * computer have other ones. Where a computer has a single address for itself, two devices meet there, and more over the
 * relay alone.
 */
function ownAddresses(count: number): readonly string[] {
  if (process.platform === "darwin") return [];
  const network = `127.${randomInt(1, 255)}.${randomInt(255)}`;
  return Array.from({ length: count }, (_, i) => `${network}.${i + 1}`);
}
