const colors: Record<string, string> = {
  '🔴': 'red',
  '🟥': 'red',
  '🟠': 'orange',
  '🟧': 'orange',
  '🟡': 'yellow',
  '🟨': 'yellow',
  '🟢': 'green',
  '🟩': 'green',
  '🔵': 'blue',
  '🟦': 'blue',
  '🟣': 'purple',
  '🟪': 'purple',
}

/** A highlight takes its colour from the emoji that it starts with. */
export function highlightColor(content: string): { emoji: string; color: string } | null {
  const emoji = String.fromCodePoint(content.codePointAt(0) ?? 0)
  const color = colors[emoji]
  return color ? { emoji, color } : null
}

export const withoutColorEmoji = (content: string) => content.slice(highlightColor(content)?.emoji.length ?? 0)
