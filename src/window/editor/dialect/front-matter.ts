const frontMatter = /^\uFEFF?---[ \t]*\r?\n(?:[^]*?\n)??(?:---|\.\.\.)[ \t]*(?:\r?\n|$)/

/** The end of the front matter with its last line break, 0 without one. */
export const frontMatterEnd = (text: string): number =>
  /^\uFEFF?---/.test(text) ? (frontMatter.exec(text)?.[0].length ?? 0) : 0
