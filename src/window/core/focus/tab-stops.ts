const stops = 'button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea, a[href], [tabindex="0"]'

/** What the Tab key reaches in a part of the page, in order. */
export const tabStopsIn = (part: Element): HTMLElement[] =>
  [...part.querySelectorAll<HTMLElement>(stops)].filter((stop) => stop.tabIndex >= 0 && stop.checkVisibility())
