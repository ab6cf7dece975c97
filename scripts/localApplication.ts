// The whole application on this computer alone: the stand-ins of its services, a sample boat, and the page built for them.
import { cpSync } from "node:fs";
import { join } from "node:path";
import { addSamples, runSampleFleet } from "../standin/backend/samples/samples.ts";
import { BackendServer } from "../standin/backend/server.ts";
import { SampleBoat } from "../standin/boat/sampleBoat.ts";
import { type DataServer, serveData } from "../standin/data/server.ts";
import { buildSettings, type PageServices, placePage } from "./builtPage.ts";

/** The same ones each time, where they are free: the browser keeps sign-in and settings by address. */
export interface LocalPorts {
  readonly page?: number;
  readonly data?: number;
  readonly sentences?: number;
  readonly signalK?: number;
}

export interface LocalOptions {
  /** Keeps the accounts and the built page. */
  readonly folder: string;
  readonly ports?: LocalPorts;
  readonly mail?: (words: string, link: string) => void;
}

const SAMPLE = { email: "skipper@sample.example", name: "Sam Sample" } as const;
const SECOND = { email: "ben@sample.example", name: "Ben Bower" } as const;

/** Accounts and samples that an application can begin with, for programs that find them in QM_BEGUN_ACCOUNTS. */
export async function beginForAll(folder: string): Promise<void> {
  const backend = await BackendServer.start({ folder });
  await addAccounts(backend, passwordOf(backend));
  await backend.close();
}

/** The same at every start in a folder. */
function passwordOf({ accounts }: BackendServer): string {
  const secret = accounts.ownSecret("sample password").toLowerCase();
  return secret.replace(/[^a-z0-9]/g, "").slice(0, 12);
}

async function addAccounts(backend: BackendServer, password: string): Promise<void> {
  for (const { email, name } of [SAMPLE, SECOND]) await backend.accounts.ensure(email, password, name);
  await addSamples(backend);
}

export class LocalApplication {
  readonly backend: BackendServer;
  readonly data: DataServer;
  readonly boat: SampleBoat;
  /** To sign in with. */
  readonly account: { readonly email: string; readonly password: string };
  /** Somebody else, to see what the first one's doings look like to others. */
  readonly second: { readonly email: string; readonly password: string };

  readonly pageFolder: string;
  private endFleet = (): void => {};

  private constructor(folder: string, backend: BackendServer, data: DataServer, boat: SampleBoat) {
    this.pageFolder = join(folder, "page");
    this.backend = backend;
    this.data = data;
    this.boat = boat;
    const password = passwordOf(backend);
    this.account = { email: SAMPLE.email, password };
    this.second = { email: SECOND.email, password };
  }

  static async start({ folder, ports = {}, mail }: LocalOptions): Promise<LocalApplication> {
    const { page, data, sentences, signalK } = ports;
    const begun = process.env.QM_BEGUN_ACCOUNTS;
    // What a folder has already stays.
    if (begun) cpSync(begun, folder, { recursive: true, force: false });
    const backend = await BackendServer.start({ folder, port: page, mail });
    const application = new LocalApplication(
      folder,
      backend,
      await serveData({ port: data }),
      await SampleBoat.start({ sentences: { port: sentences }, signalK: { port: signalK } }),
    );
    await addAccounts(backend, application.account.password);
    application.endFleet = runSampleFleet(backend);
    await placePage(application.pageFolder, application.services);
    backend.servePage(application.pageFolder);
    return application;
  }

  get address(): string {
    return `${this.backend.origin}/`;
  }

  /** Those that it got. */
  get ports(): Required<LocalPorts> {
    const { backend, data, boat } = this;
    const portOf = ({ origin }: { readonly origin: string }) => Number(new URL(origin).port);
    return { page: portOf(backend), data: portOf(data), sentences: boat.sentences.port, signalK: boat.signalK.port };
  }

  /** Opens the page signed in to the sample account; good once. */
  get signedInAddress(): string {
    return this.signedInAddressOf(this.account);
  }

  /** The same for any account. */
  signedInAddressOf({ email }: { readonly email: string }): string {
    const mail = this.backend.accounts.writeMail("sign-in", email, this.address);
    return mail ? `${this.address}#sign-in=${mail.token}` : this.address;
  }

  async close(): Promise<void> {
    this.endFleet();
    await Promise.all([this.backend.close(), this.data.close(), this.boat.close()]);
  }

  /** What a build is told, so that it finds everything here. */
  get buildSettings(): Readonly<Record<string, string>> {
    return buildSettings(this.services);
  }

  private get services(): PageServices {
    const { backend, data, boat } = this;
    return {
      backend: new URL(backend.origin).host,
      backendKey: backend.accounts.key,
      data: new URL(data.origin).host,
      signalK: boat.addresses.signalK,
    };
  }
}
