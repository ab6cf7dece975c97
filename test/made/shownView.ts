// In place of a screen's view, so that a test reads what it would draw.
export const viewInto = (made: { page: () => unknown }) => ({
  View: class {
    readonly root = {};
    constructor(template: () => unknown) {
      made.page = template;
    }
    open() {}
    close() {}
    draw() {}
  },
});
