/** Begins a query that may take long and needs only what is committed: it is answered beside all others. */
export const LONG_READ = '/* long read */'
