// What the document of a made-up crew says of people, and under which key, version by version.
import type { CrewPerson } from "../../src/watch/crew/document/crewPeople.ts";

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
  write(person: CrewPerson, key = this.key): void {
    const { people } = this.version(0);
    const before = people.find(({ account }) => account === person.account);
    const others = people.filter((one) => one !== before);
    const isBack = person.word === "aboard" && before !== undefined && before.word !== "aboard";
    const away = isBack ? { from: before.since, until: person.since } : before?.away;
    this.versions.push({ key, people: [...others, { ...person, ...(away && { away }) }] });
  }
}
