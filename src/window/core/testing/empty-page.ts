/** Import this where a test without a browser opens notes to write in them: the page has nothing that could get the focus. */
Object.assign(globalThis, {
  document: { activeElement: null, querySelectorAll: () => [] },
  HTMLElement: class {},
  addEventListener() {},
  removeEventListener() {},
})
