/** Such as "md"; "unknown" for what would tell more than a kind of file. */
export const fileExtensionToken = (path: string): string =>
  /\.([a-z\d]{1,12})$/i.exec(path.split('/').at(-1)!)?.[1]!.toLowerCase() ?? 'unknown'
