// Those who hear of something.

export type Release = () => void;

export class Listeners<News> {
  private readonly hearers = new Set<(news: News) => void>();

  /** Answers how to end it. */
  add(hear: (news: News) => void): Release {
    // Its own function: somebody who asks twice is heard twice, and each release ends one of them.
    const hearer = (news: News) => hear(news);
    this.hearers.add(hearer);
    return () => this.hearers.delete(hearer);
  }

  /** One that throws is reported, and the others still hear. */
  tell(news: News): void {
    for (const hear of [...this.hearers]) {
      try {
        hear(news);
      } catch (error) {
        reportError(error);
      }
    }
  }
}
