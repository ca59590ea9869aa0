/** A small vault that looks like somebody's own. */
export const sampleNotes: Record<string, string> = {
  'Projects/Library refit/Reading room.md': `# A quieter room to read in

The north room has the best light in the building and the worst echo. Everything below should be finished before the winter opening. Measurements are in [[Acoustic survey]], prices in [[Refit budget]]. #library/refit

- [x] Measure the echo with the shelves empty
- [ ] Order felt panels for the ceiling
- [ ] Book the electrician for the lamps
- [ ] Ask for two samples of cork flooring

## Lamps

One lamp for every two seats, each with its own switch. The shade hides the bulb from *every* chair, and the light stays under \`3000 K\`.

| Place               | Shade                 | Lumen | Lamps |
| ------------------- | --------------------- | ----: | ----: |
| Long table          | Linen, closed top     |   450 |     6 |
| Window seats        | Brass, adjustable     |   320 |     4 |
| Between the shelves | Strip behind the edge |   210 |    11 |

### The long table

1. Hang one lamp first, and read under it for an evening.
2. Then order the others.

## Sound

> A room is quiet when you can hear someone turn a page and do not look up.

Felt takes the sharp sounds, books take the rest. With **62 m² of panels** the echo drops below one second:

\`\`\`python
def echo(volume, surfaces):
    """Seconds until a clap has faded by 60 dB."""
    absorbed = sum(area * factor for area, factor in surfaces)
    return 0.161 * volume / absorbed
\`\`\`

Does the cork need a second layer near the door? See [the maker's notes](https://example.org/cork) once the samples are here.
`,
  'Projects/Library refit/Acoustic survey.md': `# Acoustic survey

Four claps in each corner, with the shelves empty and again with the books back.

| Corner | Empty | With books |
| --- | ---: | ---: |
| North, by the window | 2.4 s | 1.6 s |
| Door | 2.1 s | 1.5 s |

The echo is worst where the ceiling meets the long wall. Felt panels there first.
`,
  'Projects/Library refit/Refit budget.md':
    '# Refit budget\n\nFelt panels, 62 m²: 1,860\nLamps, 21 in all: 2,310\nCork flooring, samples first\n',
  'Projects/Library refit/Lamps and seats.md':
    '# Lamps and seats\n\nMeasure the window seats before ordering the brass lamps.\n',
  'Projects/Library refit/Floor plan.excalidraw': '{}',
  'Projects/Garden path/Beds.md': '# Beds\n\n- [ ] Pick up seed potatoes\n- [ ] Edge the path with old bricks\n',
  'Daily/2026-12-24.md': '- Returned the sound meter\n- Fed the sourdough\n',
  'Daily/2026-12-26.md': '- Ordered the first lamp\n',
  'Inbox/Ask Ines about the piano.md': 'Who tunes it, and could it stay in the north room?\n',
  'Reading/On quiet.md': '# On quiet\n\nNotes from a long train journey.\n',
  'Books to return.md': '- The shape of rooms\n- A field guide to moss\n',
  'Sourdough, third attempt.md': '# Sourdough, third attempt\n\nLess water, a colder night.\n',
  'Words worth keeping.md': 'Lamplight, hush, threshold.\n',
}
