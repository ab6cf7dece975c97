/*
 * Draws 250 rows through the longRows directive without a page, and notes how many rows each
 * drawing holds. The page's globals are stubbed first, then the module is loaded, and the
 * directive's class is built by hand from what longRows returns. The stubbed observer hands its
 * callback out as `seeEnd`, with which the test brings the end of the list into sight.
 */
import type { TemplateResult } from "lit-html";
import type { DirectiveResult, PartInfo } from "lit-html/directive.js";
import { expect, test, vi } from "vitest";

test("of a long list more rows are drawn as its end comes into sight", async () => {
  let seeEnd = () => {};
  vi.stubGlobal("document", { createElement: () => ({}), createTreeWalker: () => ({}), createComment: () => ({}) });
  vi.stubGlobal(
    "IntersectionObserver",
    class {
      observe = () => {};
      unobserve = () => {};
      constructor(hear: (entries: readonly { isIntersecting: boolean }[]) => void) {
        seeEnd = () => hear([{ isIntersecting: true }]);
      }
    },
  );
  // A static import would run before the stubs, and lit-html reads `document` as it loads.
  const { longRows } = await import("./longRows.ts");
  const rows = Array.from({ length: 250 }, (_, i) => i);
  const called = longRows(rows, String, String) as DirectiveResult & {
    readonly _$litDirective$: new (
      part: PartInfo,
    ) => { render(...given: unknown[]): unknown; setValue(value: unknown): void };
    readonly values: readonly unknown[];
  };
  const list = new called._$litDirective$({ type: 2 });
  const drawn: number[] = [];
  const note = (template: unknown) => {
    // The template's first value is the `repeat` call, not yet carried out; its own first value is
    // the slice of rows.
    const [repeated] = (template as TemplateResult).values as [{ readonly values: readonly [readonly unknown[]] }];
    drawn.push(repeated.values[0].length);
  };
  list.setValue = note;
  note(list.render(...called.values));
  for (let i = 0; i < 2; i++) seeEnd();
  // The count goes from 100 to 200 to 300, but the slice ends with the 250 rows there are.
  expect(drawn).toEqual([100, 200, 250]);
});
