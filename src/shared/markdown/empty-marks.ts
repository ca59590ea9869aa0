/**
 * Adds a space after each list, task or quote mark that has no words yet. Only with this space do the words that a user
 * types there become an item, and an empty task is drawn as one.
 */
export const openEmptyMarks = (text: string) => text.replace(/^(?:- \[ \]|[->]|\d\.)$/gm, '$& ')
