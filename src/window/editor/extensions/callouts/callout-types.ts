const circle = '<circle cx="12" cy="12" r="9"/>'
const page = '<path d="M6 3h9l4 4v14H6z"/>'
const drawings = {
  information: `${circle}<path d="M12 11v5M12 8v.01"/>`,
  bulb: '<path d="M9 17h6M10 20.5h4M12 3a6 6 0 0 0-3.8 10.6c.6.6.8 1.3.8 2.4v1h6v-1c0-1.1.2-1.8.8-2.4A6 6 0 0 0 12 3z"/>',
  attention: `${circle}<path d="M12 7.5v5.5M12 16.5v.01"/>`,
  triangle: '<path d="M12 4 2.8 19.5h18.4zM12 10v4.5M12 17v.01"/>',
  cross: `${circle}<path d="m9 9 6 6M15 9l-6 6"/>`,
  check: `${circle}<path d="m8.5 12.2 2.5 2.5 4.7-5"/>`,
  bug: '<rect x="8" y="8" width="8" height="12" rx="4"/><path d="M9.5 8a2.5 2.5 0 0 1 5 0M12 12v8M8 11 4.5 9M16 11l3.5-2M8 14.5H4M16 14.5h4M8.5 18l-3.5 2M15.5 18l3.5 2"/>',
  pencil: '<path d="M12 4H4v16h16v-8M17.5 3.5l3 3L13 14l-3.8.8L10 11z"/>',
  quotes: '<path d="M10 7c-3 0-5 2-5 5.5V17h5v-5H6.5M19 7c-3 0-5 2-5 5.5V17h5v-5h-3.5"/>',
  question: `${circle}<path d="M9.5 9.5a2.5 2.5 0 1 1 3.6 2.3c-.8.4-1.1.9-1.1 1.7M12 16.5v.01"/>`,
  checkedPage: `${page}<path d="m9 14 2.2 2.2L15 12"/>`,
  textPage: `${page}<path d="M9 9h3M9 13h6M9 17h6"/>`,
}

const CALLOUT_TITLES: Record<string, string> = {
  note: 'Note',
  info: 'Info',
  tip: 'Tip',
  hint: 'Hint',
  important: 'Important',
  warning: 'Warning',
  caution: 'Caution',
  danger: 'Danger',
  error: 'Error',
  success: 'Success',
  check: 'Check',
  done: 'Done',
  bug: 'Bug',
  example: 'Example',
  quote: 'Quote',
  question: 'Question',
  fail: 'Fail',
  failure: 'Failure',
  todo: 'Todo',
  abstract: 'Abstract',
  summary: 'Summary',
  tldr: 'TL;DR',
}

const CALLOUT_ICONS: Record<string, keyof typeof drawings> = {
  note: 'information',
  info: 'information',
  tip: 'bulb',
  hint: 'bulb',
  important: 'attention',
  warning: 'triangle',
  caution: 'triangle',
  danger: 'cross',
  error: 'cross',
  success: 'check',
  check: 'check',
  done: 'check',
  bug: 'bug',
  example: 'pencil',
  quote: 'quotes',
  question: 'question',
  fail: 'cross',
  failure: 'cross',
  todo: 'checkedPage',
  abstract: 'textPage',
  summary: 'textPage',
  tldr: 'textPage',
}

const aliases = new Map([
  ['faq', 'question'],
  ['help', 'question'],
  ['attention', 'warning'],
  ['missing', 'failure'],
  ['cite', 'quote'],
])

/** The type whose look a callout has. */
export const canonicalCalloutType = (type: string): string =>
  Object.hasOwn(CALLOUT_ICONS, type) ? type : (aliases.get(type) ?? 'note')

/** For a callout without a title of its own. */
export const calloutTitle = (type: string): string =>
  Object.hasOwn(CALLOUT_TITLES, type) ? CALLOUT_TITLES[type]! : type.charAt(0).toUpperCase() + type.slice(1)

export const calloutIcon = (type: string): string =>
  '<svg class="cm-callout-svg" viewBox="0 0 24 24" width="18" height="18" fill="none" stroke="currentColor" ' +
  `stroke-width="2" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${
    drawings[CALLOUT_ICONS[canonicalCalloutType(type)]!]
  }</svg>`
