// The rows of a list that may be long: no more of them are drawn than somebody has scrolled to.
import { html, nothing } from "lit-html";
import { AsyncDirective, directive } from "lit-html/async-directive.js";
import { repeat } from "lit-html/directives/repeat.js";

/** More than any screen shows. */
const ROWS = 100;

type OfRow<Row> = (row: Row) => unknown;

class LongRows extends AsyncDirective {
  private count = ROWS;
  private template: () => unknown = () => nothing;
  /** Once it comes into sight, more rows are drawn. */
  private readonly end = document.createElement("li");
  private readonly watcher = new IntersectionObserver((entries) => {
    if (entries.at(-1)?.isIntersecting) this.more();
  });

  render(rows: readonly unknown[], keyOf: OfRow<unknown>, rowOf: OfRow<unknown>): unknown {
    this.end.role = "presentation";
    this.template = () =>
      html`${repeat(rows.slice(0, this.count), keyOf, rowOf)}${rows.length > this.count ? this.end : nothing}`;
    this.watcher.observe(this.end);
    return this.template();
  }

  private more(): void {
    this.count += ROWS;
    this.setValue(this.template());
    // Where the new rows leave the end in sight, it is told once more.
    this.watcher.unobserve(this.end);
    this.watcher.observe(this.end);
  }

  protected override disconnected(): void {
    this.watcher.disconnect();
  }

  protected override reconnected(): void {
    this.watcher.observe(this.end);
  }
}

const drawn = directive(LongRows);

/** As `repeat`, inside a list. */
export const longRows = <Row>(rows: readonly Row[], keyOf: OfRow<Row>, rowOf: OfRow<Row>): unknown =>
  drawn(rows, keyOf as OfRow<unknown>, rowOf as OfRow<unknown>);
