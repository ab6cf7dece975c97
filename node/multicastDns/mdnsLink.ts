// Multicast DNS on one of the computer's links: announces one service, and looks for others.
import type { Answer, Question } from "dns-packet";
import multicastDns from "multicast-dns";
import { type BrowserEvents, domainOf, MdnsBrowser, RENEW_MS } from "./mdnsBrowser.ts";

export interface PublishedService {
  readonly name: string;
  readonly type: string;
  readonly port: number;
}

export interface MdnsLinkOptions extends BrowserEvents {
  /** This computer's IPv4 address on the link. */
  readonly address: string;
  readonly browse: readonly string[];
  readonly publish?: PublishedService;
  readonly onError: (error: Error) => void;
}

/** For a computer that may leave without a word, and for a service that stays. */
const SHORT_TTL_S = 120;
const LONG_TTL_S = 4500;
const AGAIN_MS = 1000;
/** Within the time in which what was heard is asked for anew, so that who is still there is never taken for gone. */
const ASK_MAX_MS = RENEW_MS / 2;

export class MdnsLink {
  private readonly browse: readonly string[];
  private readonly records: readonly Answer[];
  private readonly browser: MdnsBrowser;
  private readonly dns: ReturnType<typeof multicastDns>;
  private asking: NodeJS.Timeout | undefined;
  private announcing: NodeJS.Timeout | undefined;
  private isClosed = false;

  constructor({ address, browse, publish, up, down, onError }: MdnsLinkOptions) {
    this.browse = browse;
    this.records = publish === undefined ? [] : recordsOf(publish, address);
    this.browser = new MdnsBrowser(browse, { up, down });
    // Bound to the link's own address a socket would hear nothing that is sent to the group.
    this.dns = multicastDns({ interface: address, bind: "0.0.0.0" });
    this.dns.on("error", onError);
    this.dns.on("warning", onError);
    this.dns.on("query", ({ questions = [] }) => this.reply(questions));
    this.dns.on("response", ({ answers = [], additionals = [] }, { address: sender }) => {
      if (this.isClosed) return;
      const open = this.browser.take([...answers, ...additionals], sender, performance.now());
      if (open.length > 0) this.dns.query(open.map((name) => ({ name, type: "SRV" })));
    });
    this.dns.on("ready", () => this.begin());
  }

  /** Withdraws what was announced; otherwise others would go on counting on it. */
  close(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    clearTimeout(this.asking);
    clearTimeout(this.announcing);
    if (this.records.length === 0) this.dns.destroy();
    else
      this.dns.respond(
        this.records.map((record) => ({ ...record, ttl: 0 })),
        () => this.dns.destroy(),
      );
  }

  private begin(): void {
    if (this.isClosed) return;
    if (this.records.length > 0) {
      this.announce();
      // Any single datagram may be lost.
      this.announcing = setTimeout(() => this.announce(), AGAIN_MS).unref();
    }
    if (this.browse.length > 0) this.ask(AGAIN_MS);
  }

  private announce(): void {
    this.dns.respond([...this.records]);
  }

  private ask(nextMs: number): void {
    this.browser.expire(performance.now());
    this.dns.query(this.browse.map((type) => ({ name: domainOf(type), type: "PTR" })));
    this.asking = setTimeout(() => this.ask(Math.min(ASK_MAX_MS, nextMs * 2)), nextMs).unref();
  }

  private reply(questions: readonly Question[]): void {
    if (this.isClosed) return;
    const isAsked = (record: Answer) =>
      questions.some(({ name, type }) => {
        const wanted: string = type;
        return name.toLowerCase() === record.name.toLowerCase() && (wanted === record.type || wanted === "ANY");
      });
    const answers = this.records.filter(isAsked);
    if (answers.length === 0) return;
    this.dns.respond({ answers, additionals: this.records.filter((record) => !answers.includes(record)) });
  }
}

function recordsOf({ name, type, port }: PublishedService, address: string): Answer[] {
  const domain = domainOf(type);
  const service = `${name}.${domain}`;
  const host = `${name}.local`;
  return [
    { type: "PTR", name: domain, ttl: LONG_TTL_S, data: service },
    { type: "SRV", name: service, ttl: SHORT_TTL_S, flush: true, data: { target: host, port } },
    { type: "TXT", name: service, ttl: LONG_TTL_S, flush: true, data: [""] },
    { type: "A", name: host, ttl: SHORT_TTL_S, flush: true, data: address },
  ];
}
