import { expect, test } from 'vitest'
import { createCrashReports, type MainCrashContext, type MainCrashEvent } from './crash-reports.ts'

const context: MainCrashContext = {
  version: '4.6.2-rc.3',
  environment: 'production',
  os: 'linux',
  architecture: 'x64',
  telemetryId: '0e3b8a52-7c1d-4f6a-9b2e-5d4c3b2a1f00',
}

function reports(changed: Partial<MainCrashContext> = {}, endpoint: string | undefined = 'http://reports.test/') {
  const sent: MainCrashEvent[] = []
  const getContext = () => ({ ...context, ...changed })
  return { sent, ...createCrashReports({ endpoint, getContext, send: async (_to, event) => sent.push(event) }) }
}

test('a crash tells where it happened, and nothing of the notes', () => {
  const { sent, captureUncaught, setCrashWindowState } = reports()
  setCrashWindowState('quick-capture', 'visible')
  const cause = new TypeError('This database connection is busy executing a query')
  captureUncaught(new Error('Cannot read /home/me/Diary.md: "Dear diary"', { cause }), 'onuncaughtexception')
  expect(sent).toEqual([
    expect.objectContaining({
      message: 'application_error',
      release: 'Yorv@4.6.2-rc.3',
      environment: 'production',
      user: { id: context.telemetryId },
      exception: {
        values: [
          expect.objectContaining({ type: 'Error', value: '[redacted]' }),
          expect.objectContaining({ type: 'TypeError', value: 'database_busy' }),
        ],
      },
      tags: expect.objectContaining({
        error_code: 'database_busy',
        product: 'yorv_desktop',
        'event.process': 'browser',
        window_kind: 'quick-capture',
        window_action: 'visible',
      }),
    }),
  ])
  expect(JSON.stringify(sent)).not.toMatch(/Diary|home|diary/)
  expect(sent[0]!.exception!.values![0]).toHaveProperty('stacktrace.frames.0.lineno')
})

test('development knows no user, an odd version no release, and without an endpoint nothing is sent', () => {
  const odd = reports({ environment: 'development', version: '4.6' })
  odd.reportDesktopError('desktop_window_not_ready', 'jot')
  expect(odd.sent).toMatchObject([{ tags: { error_code: 'desktop_window_not_ready', window_kind: 'jot' } }])
  expect(odd.sent[0]).not.toHaveProperty('user')
  expect(odd.sent[0]).not.toHaveProperty('release')

  const silent = reports({}, '')
  silent.captureUncaught('text', 'onunhandledrejection')
  expect(silent.sent).toEqual([])
})
