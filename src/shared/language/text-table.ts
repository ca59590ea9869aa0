/** Texts by key, in groups. A counted text has two keys, ending in "_one" and "_other". */
export interface TextTable {
  readonly [key: string]: string | TextTable
}
