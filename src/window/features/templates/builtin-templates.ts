import { openEmptyMarks } from '#shared/markdown/index.ts'

type Section = [heading: string, ...lines: string[]]

/** An empty section gets two empty lines, as room to write. */
function write(heading: string, facts: readonly string[], sections: readonly Section[]): string {
  const body = sections.flatMap(([title, ...lines], at) => [
    `## ${title}`,
    ...lines,
    ...(lines.length || at === sections.length - 1 ? [''] : ['', '']),
  ])
  return openEmptyMarks([`# ${heading}`, '', ...(facts.length ? [...facts, ''] : []), ...body].join('\n'))
}

const TASK = '- [ ]'

/** English in every language of the interface, since their names are names of files. */
export const BUILTIN_NOTE_TEMPLATES: readonly { name: string; content: string }[] = [
  {
    name: 'Meeting Notes',
    content: write(
      '{{title}}',
      ['**Date:** {{date}} | **Time:** {{time}}'],
      [['Attendees', '-'], ['Agenda', '1.'], ['Discussion Notes'], ['Action Items', TASK], ['Decisions Made']],
    ),
  },
  {
    name: 'Project Brief',
    content: write(
      '{{title}}',
      ['**Created:** {{date}}'],
      [
        ['Objective', 'What is this project trying to achieve?'],
        ['Background', 'Why is this needed? What problem does it solve?'],
        ['Scope', '- **In scope:**', '- **Out of scope:**'],
        ['Key Milestones', TASK, TASK, TASK],
        ['Risks & Open Questions'],
      ],
    ),
  },
  {
    name: 'Weekly Review',
    content: write(
      'Weekly Review - {{date}}',
      [],
      [
        ['What went well this week'],
        ["What didn't go well"],
        ['Key accomplishments', '-', '-', '-'],
        ['Lessons learned'],
        ['Focus for next week', '1.', '2.', '3.'],
        ['Notes & reflections'],
      ],
    ),
  },
  {
    name: 'Journal Entry',
    content: write(
      '{{date}} - {{title}}',
      [],
      [['How am I feeling?'], ["What's on my mind?"], ['Highlights of the day'], ['Grateful for', '-', '-', '-']],
    ),
  },
  {
    name: 'Reading Notes',
    content: write(
      '{{title}}',
      ['**Date read:** {{date}}', '**Author:**', '**Rating:** /5'],
      [['Summary'], ['Key Takeaways', '1.', '2.', '3.'], ['Favorite Quotes', '>'], ['How this applies to me']],
    ),
  },
  {
    name: 'Decision Log',
    content: write(
      'Decision: {{title}}',
      ['**Date:** {{date}}', '**Status:** Proposed / Accepted / Rejected'],
      [
        ['Context', 'What is the situation that requires a decision?'],
        ['Options Considered', '1. **Option A:**', '2. **Option B:**', '3. **Option C:**'],
        ['Decision', 'What was decided and why?'],
        ['Consequences', 'What are the expected outcomes of this decision?'],
      ],
    ),
  },
  {
    name: '1-on-1',
    content: write(
      '1-on-1: {{title}}',
      ['**Date:** {{date}}'],
      [
        ['Check-in', 'How are things going?'],
        ['Updates', '-'],
        ['Discussion Topics', '-'],
        ['Feedback'],
        ['Action Items', TASK, TASK],
      ],
    ),
  },
  {
    name: 'Brainstorm',
    content: write(
      'Brainstorm: {{title}}',
      ['**Date:** {{date}}'],
      [
        ['Problem / Question'],
        ['Raw Ideas', '-', '-', '-', '-', '-'],
        ['Most Promising', '1.', '2.'],
        ['Next Steps', TASK],
      ],
    ),
  },
]
