/** The kinds of signs that get a colour of their own, in the order in which they are tried. */
const TOKENS = new RegExp(
  [
    /(?<string>"(?:\\.|[^"\\])*"|'(?:\\.|[^'\\])*'|`(?:\\.|[^`\\])*`)/,
    /(?<comment>\/\/.*|^\s*#.*|<!--.*?-->)/,
    /(?<tag><\/?[a-z][\w:-]*)/,
    /(?<number>\b\d+(?:\.\d+)?\b)/,
    /(?<word>[a-z_$][\w$]*)/,
    /(?<mark>[{}()[\];=<>/])/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gi',
)

const KEYWORDS = new Set(
  (
    'as async await class const def end export false from function if import interface let new null return self true ' +
    'type var'
  ).split(' '),
)

/** A card never has room for more characters. */
const LONGEST_LINE = 120

/** A rough guess that suits every language; the note of the code is coloured exactly. */
export function CodeLine({ text }: { text: string }) {
  const line = text.slice(0, LONGEST_LINE)
  const parts = []
  let end = 0
  for (const { 0: token, index, groups = {} } of line.matchAll(TOKENS)) {
    const found = Object.keys(groups).find((name) => groups[name] !== undefined)
    const kind = found === 'word' ? (KEYWORDS.has(token) ? 'keyword' : null) : found
    if (!kind) continue
    parts.push(
      line.slice(end, index),
      <span key={index} data-token={kind}>
        {token}
      </span>,
    )
    end = index + token.length
  }
  return <li>{line ? [...parts, line.slice(end)] : ' '}</li>
}
