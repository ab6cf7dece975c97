// Offers posts that the backend refused to be mended, one after the other.
import type { MapPost } from "../../../src/social/mapPost.ts";

export interface RefusedPostsHost {
  readonly refused: () => readonly MapPost[];
  /** Nothing may open by itself over an alarm, or over what the user is doing. */
  readonly mayOpen: () => boolean;
  /** Resolves when its form has closed. */
  readonly mend: (post: MapPost) => Promise<unknown>;
}

export class RefusedPosts {
  private readonly host: RefusedPostsHost;
  /** The user has seen that these were refused. */
  private offered: ReadonlySet<string> = new Set();
  private isOpen = false;

  constructor(host: RefusedPostsHost) {
    this.host = host;
  }

  seen(id: string): void {
    this.offered = new Set([...this.offered, id]);
  }

  /** To be called when that may have changed. */
  offer(): void {
    const refused = this.host.refused();
    if (this.isOpen || refused.length + this.offered.size === 0) return;
    this.offered = new Set([...this.offered].filter((id) => refused.some((post) => post.id === id)));
    const next = refused.find(({ id }) => !this.offered.has(id));
    if (next && this.host.mayOpen()) void this.open(next);
  }

  /** Also when the user asks for it. */
  async open(post: MapPost): Promise<void> {
    this.seen(post.id);
    this.isOpen = true;
    await this.host.mend(post);
    this.isOpen = false;
    this.offer();
  }
}
