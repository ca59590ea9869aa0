import { expect, test } from 'vitest'
import { filterCrashBreadcrumb, scrubCrashEvent, scrubDiagnostics } from './scrub-crash-event.ts'

const busy = 'This database connection is busy executing a query'

test('only the bare bones of an event leave the machine', () => {
  const event = {
    release: 'Yorv@4.6.2-beta',
    environment: 'production',
    event_id: 'a'.repeat(32),
    level: 'error',
    platform: 'javascript',
    timestamp: 5,
    message: 'Could not open /home/me/Diary.md',
    user: { email: 'me@example.org' },
    request: { url: 'http://127.0.0.1/?door=secret' },
    exception: {
      values: [
        {
          type: 'NoteError',
          value: 'Diary.md is gone',
          mechanism: { handled: false, type: 'on error', data: 'x' },
          stacktrace: {
            frames: [{ function: 'openNote', module: 'a b', filename: '/home/me/x.js', lineno: 3, in_app: true }, 7],
          },
        },
        { type: 'TypeError', value: `Error invoking remote method 'runtime:db:run': TypeError: ${busy}` },
      ],
    },
    breadcrumbs: [
      { category: 'ui.click', message: 'Diary' },
      {
        category: 'sync.run',
        level: 'fatal',
        message: 'sync failed',
        data: { phase: 'prepare', note_path: '/a', count: NaN },
      },
    ],
    extra: { diagnostics: { note: 'words', vaultId: 3 }, state: 'words' },
    tags: { window: 'main' },
  }
  expect(scrubCrashEvent(event)).toEqual({
    release: 'Yorv@4.6.2-beta',
    environment: 'production',
    event_id: 'a'.repeat(32),
    level: 'error',
    platform: 'javascript',
    timestamp: 5,
    message: 'application_error',
    exception: {
      values: [
        {
          type: 'Error',
          value: '[redacted]',
          mechanism: { handled: false },
          stacktrace: { frames: [{ function: 'openNote', lineno: 3, in_app: true }, {}] },
        },
        { type: 'TypeError', value: 'database_busy' },
      ],
    },
    breadcrumbs: [
      { category: 'sync.run', level: 'info', message: 'sync failed', data: { phase: 'prepare', count: 0 } },
    ],
    extra: { diagnostics: { note: '[redacted]', vaultId: 3 } },
    tags: {
      error_code: 'database_busy',
      breadcrumb_privacy: expect.stringMatching(/v1$/),
      event_privacy: expect.stringMatching(/v2$/),
    },
  })
})

test('odd events keep nothing that does not follow the rules', () => {
  const odd = {
    release: 'Yorv@4.6.2.1',
    message: 'sync_run_success',
    timestamp: Infinity,
    exception: 7,
    breadcrumbs: 'x',
  }
  expect(Object.keys(scrubCrashEvent(odd as never))).toEqual(['message', 'tags'])
  expect(scrubCrashEvent({ message: 'sync_run_failed', exception: { values: Array(25).fill(null) } })).toMatchObject({
    message: 'sync_run_failed',
    exception: { values: Array(20).fill({ type: 'Error', value: '[redacted]' }) },
  })
})

test('diagnostics end at seven levels and a hundred items', () => {
  const deep = { a: { a: { a: { a: { a: { a: { a: 1 } } } } } } }
  expect(JSON.stringify(scrubDiagnostics(deep))).toContain('{"a":"[redacted]"}')
  expect(scrubDiagnostics([...Array(150).keys()])).toHaveLength(100)
})

test('breadcrumbs that hold texts and addresses are not even recorded', () => {
  const categories = [' Console ', 'Fetch', 'ui.click', 'sync.run', undefined]
  expect(categories.filter((category) => filterCrashBreadcrumb({ category }))).toEqual([
    'ui.click',
    'sync.run',
    undefined,
  ])
})
