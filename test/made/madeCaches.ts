// The browser's caches in memory, with a size that can be filled.

const urlOf = (request: RequestInfo | URL) => (request instanceof Request ? request.url : String(request));

class MadeCache {
  readonly kept = new Map<string, Response>();
  private readonly owner: MadeCaches;

  constructor(owner: MadeCaches) {
    this.owner = owner;
  }

  async match(request: RequestInfo | URL): Promise<Response | undefined> {
    // A body can be read only once, so each caller gets a clone and the kept response stays
    // unread.
    return this.kept.get(urlOf(request))?.clone();
  }

  async put(request: RequestInfo | URL, response: Response): Promise<void> {
    // `isFull` belongs to the owner and thus fills all its caches at once. The check comes before
    // the write, so a refused `put` leaves the earlier response in place.
    if (this.owner.isFull) throw new DOMException("full", "QuotaExceededError");
    this.kept.set(urlOf(request), response);
  }

  async delete(request: RequestInfo | URL): Promise<boolean> {
    return this.kept.delete(urlOf(request));
  }

  async keys(): Promise<Request[]> {
    // Built anew from the addresses alone; method and headers of the request that was put are not
    // kept.
    return [...this.kept.keys()].map((url) => new Request(url));
  }
}

export class MadeCaches {
  readonly named = new Map<string, MadeCache>();
  isFull = false;

  async open(name: string): Promise<MadeCache> {
    // The same name gives the same cache until it is deleted; after that an empty one is made,
    // while whoever holds the old one can still read it.
    const cache = this.named.get(name) ?? new MadeCache(this);
    this.named.set(name, cache);
    return cache;
  }

  async keys(): Promise<string[]> {
    return [...this.named.keys()];
  }

  async delete(name: string): Promise<boolean> {
    return this.named.delete(name);
  }

  async match(request: RequestInfo | URL): Promise<Response | undefined> {
    // Caches are asked in the order in which they were first opened, and the first hit wins.
    for (const cache of this.named.values()) {
      const response = await cache.match(request);
      if (response !== undefined) return response;
    }
    return undefined;
  }

  /** The addresses that each cache holds. */
  get contents(): Record<string, string[]> {
    return Object.fromEntries([...this.named].map(([name, { kept }]) => [name, [...kept.keys()]]));
  }
}
