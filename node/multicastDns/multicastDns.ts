// Announces and finds services on every network that the computer is on.
import { setTimeout as sleep } from "node:timers/promises";
import { lanLinks } from "../lanLinks.ts";
import type { BrowserEvents, Peer } from "./mdnsBrowser.ts";
import { MdnsLink, type PublishedService } from "./mdnsLink.ts";

/** Of the crew's line: "_quillomarn._tcp" on the network. */
export const SERVICE_TYPE = "quillomarn";

export interface MdnsOptions extends Partial<BrowserEvents> {
  /** The types looked for, without "_" and protocol. */
  readonly browse: readonly string[];
  readonly publish?: PublishedService;
  /** The computer's IPv4 addresses to speak on. */
  readonly interfaces?: () => readonly string[];
  readonly onError?: (error: unknown) => void;
}

const nothing = () => {};
const allAddresses = () => lanLinks().map(({ ip }) => ip);

export class Mdns {
  private readonly options: MdnsOptions;
  private links: MdnsLink[] = [];
  private isStopped = false;

  constructor(options: MdnsOptions) {
    this.options = options;
    this.build();
  }

  /** The computer's links changed. */
  refresh(): void {
    if (this.isStopped) return;
    this.tearDown();
    this.build();
  }

  stop(): void {
    this.isStopped = true;
    this.tearDown();
  }

  private build(): void {
    const {
      browse,
      publish,
      interfaces = allAddresses,
      up = nothing,
      down = nothing,
      onError = nothing,
    } = this.options;
    for (const address of interfaces()) {
      try {
        this.links.push(new MdnsLink({ address, browse, ...(publish && { publish }), up, down, onError }));
      } catch (error) {
        // The other links do without this one.
        onError(error);
      }
    }
  }

  private tearDown(): void {
    for (const link of this.links.splice(0)) link.close();
  }
}

/** The services of these types that answer within the time, in the order in which they were first heard. */
export async function discoverOnce(
  types: readonly string[],
  ms: number,
  interfaces?: () => readonly string[],
): Promise<Peer[]> {
  const found = new Map<string, Peer>();
  const up = (peer: Peer) => found.set(`${peer.type}|${peer.name}|${peer.host}`, peer);
  const mdns = new Mdns({ browse: types, up, ...(interfaces && { interfaces }) });
  await sleep(ms);
  mdns.stop();
  return [...found.values()];
}
