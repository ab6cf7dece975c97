// What the document of a made-up crew says of people, and under which key, version by version.
import { type CrewPerson, STAYS_MAX } from "../../src/watch/crew/document/crewPeople.ts";

/** What a crew says of somebody from then on. */
export interface Word extends Pick<CrewPerson, "account" | "word"> {
  readonly at: number;
}

interface Version {
  readonly key: string;
  readonly people: readonly CrewPerson[];
}

export class CrewPages {
  /** The document's. */
  readonly id: string;
  private readonly versions: Version[];
  private readonly earlier: readonly string[];
  /** By device, up to which version it has told. */
  private readonly told = new Map<string, number>();

  /** `earlier`: the keys of the boat's crew before this one. */
  constructor(key: string, earlier: readonly string[] = []) {
    this.id = `begun with ${key}`;
    this.versions = [{ key, people: [] }];
    this.earlier = earlier;
  }

  /** The present key last. */
  get keys(): readonly string[] {
    return [...new Set([...this.earlier, ...this.versions.map(({ key }) => key)])];
  }

  get key(): string {
    return this.version(0).key;
  }

  /** That many changes ago. */
  version(ago: number): Version {
    return this.versions.at(-1 - ago) ?? (this.versions[0] as Version);
  }

  /** As a device tells of it that slept for at most so many changes: of nothing older than it told before. */
  agoFor = (device: string, ago: number): number => Math.min(ago, this.versions.length - (this.told.get(device) ?? 1));

  tell(device: string, ago: number): Version {
    this.told.set(device, Math.max(1, this.versions.length - ago));
    return this.version(ago);
  }

  saidOf = (account: string): CrewPerson | undefined =>
    this.version(0).people.find((person) => person.account === account);

  /** Under another key, with the same people. */
  goOn(key: string): void {
    this.versions.push({ ...this.version(0), key });
  }

  /** In one write. Who is taken off or leaves never learns the next key. */
  write({ account, word, at }: Word, key = this.key): void {
    const { people } = this.version(0);
    const before = people.find((person) => person.account === account);
    const ended = before?.stays.filter(({ until }) => until !== null) ?? [];
    const from = before?.stays.find(({ until }) => until === null)?.from ?? at;
    const stays = [...ended, { from, until: word === "aboard" ? null : at }].slice(-STAYS_MAX);
    this.versions.push({ key, people: [...people.filter((one) => one !== before), { account, word, stays }] });
  }
}
