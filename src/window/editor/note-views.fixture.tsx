import { noteParts } from './screen/note-parts.ts'

noteParts.views.add({
  id: 'tasks',
  label: 'Tasks',
  suits: ({ text }) => text.includes('[ ]'),
  load: async () => ({ default: ({ editor }) => <output>{editor.text}</output> }),
})

export { default } from './opened-notes.fixture.tsx'
