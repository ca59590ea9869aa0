/** The journal of the binding registry, which only the main process opens. */
export const REGISTRY_JOURNAL_ID = 'e073be74-ce47-4ffd-9741-21c3a630a151'
/** The journal that says whether the stored account may be trusted. */
export const ACCOUNT_GATE_JOURNAL_ID = '4c2224db-edc1-4c03-9d19-e7855fa290fd'

/** These names have a fixed meaning. All other journals have the name of their binding. */
export const isReservedJournal = (identity: string) =>
  identity === REGISTRY_JOURNAL_ID || identity === ACCOUNT_GATE_JOURNAL_ID
