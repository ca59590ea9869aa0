import { formatShortcut } from '#shared/settings/index.ts'

export const SHOWCASE_FILE = 'Markdown Showcase.md'

/** Returns the first note of a new vault. It names the keys as this computer does. */
export function showcaseFileText(isMac: boolean): string {
  const keys = (binding: string) => `\`${formatShortcut(binding, isMac)}\``
  return `# Markdown Showcase

This is an ordinary note in your folder. Change it, take it apart, or delete it.

## Things to Try

- [ ] See your day on the dashboard: ${keys('mod+j')}
- [ ] Write a line in today's daily note: ${keys('mod+d')}, outside of a note
- [ ] Open the quick action menu: ${keys('mod+/')}, outside of a note
- [ ] Catch a thought from anywhere with quick capture: ${keys(isMac ? 'ctrl+shift+n' : 'alt+shift+n')}
- [ ] Add a task without leaving your note: ${keys('mod+shift+i')}
- [ ] Search all your notes: ${keys('mod+o')}
- [ ] Turn a line into a bullet, a checkbox and back: ${keys('ctrl+shift+space')}

> [!tip] Tasks find their way
> A task that you write in any note also appears on the dashboard.

---

## Everything Markdown

### Words

**Bold**, *italic*, ~~struck out~~, ==highlighted== and \`code\`.

### Callouts

> [!tip] Tip
> Something that makes life easier.

> [!warning] Warning
> Something to look at twice.

> [!info] Info
> Something good to know.

### Tasks

- [ ] Plan a weekend away
  - [x] Choose the place
  - [ ] Book the train
- [ ] Water the plants

### Code

\`\`\`js
const greeting = (name) => \`Hello, \${name}!\`
\`\`\`

\`\`\`css
.note { line-height: 1.6; }
\`\`\`

### Tables

| Season | Plant | Harvest |
| --- | --- | --- |
| Spring | Peas | June |
| Summer | Beans | August |

### Diagrams

\`\`\`mermaid
flowchart LR
  Thought --> Note --> Plan
\`\`\`

### Links and tags

Double brackets lead to a note, here to this one: [[Markdown Showcase]]. Tags gather notes by subject: #ideas #getting-started

### Quotes and lists

> Write it down, and you are free to think on.

- Bullets for what has no order
- such as this

1. Numbers for what has one
2. such as these
`
}
