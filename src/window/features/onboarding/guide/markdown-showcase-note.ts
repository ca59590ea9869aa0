/** Stands in the guide only; it is no file of the vault. */
export const MARKDOWN_SHOWCASE_NOTE = `# A note can hold anything

Write plainly. Add a sign here and there, and the text takes shape: **bold**, *italic*, ~~struck out~~, ==marked== or \`code\`.

> [!tip] Nothing to learn first
> Type \`/\` on an empty line to see what you can add.

## Plans

- [x] Choose a weekend
- [/] Ask who comes along
- [ ] Book the cabin

Each open box also appears in your tasks.

## Thoughts that belong together

Put a note's name in double brackets, such as [[Untitled]], and the two are linked. A word with a hash gathers notes across folders: #travel

## Lists and tables

| Bring | For whom | Weight |
| --- | --- | ---: |
| Stove | everybody | 0.4 kg |
| Map | the one who knows the way | 0.1 kg |

## Words and code

> The path is made by walking it.

\`\`\`js
const days = ['Friday', 'Saturday', 'Sunday']
\`\`\`
`
