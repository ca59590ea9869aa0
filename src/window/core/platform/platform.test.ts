import { afterEach, expect, test, vi } from 'vitest'
import { filterCommandsByCapability } from './platform-capabilities.ts'
import { getNativePlatformName, getNativePlugin, isMacPlatform, type PhoneRuntime } from './platform.ts'

afterEach(() => vi.unstubAllGlobals())

test.each([
  [{ userAgent: 'Mozilla/5.0 (Macintosh; Intel)' }, true],
  [{ userAgent: 'X', platform: 'MacIntel' }, true],
  [{ userAgent: 'Mozilla/5.0 (Macintosh)', userAgentData: { platform: 'Windows' } }, false],
  [{ userAgent: 'X11; Linux', platform: 'Linux x86_64' }, false],
  [undefined, false],
])('%j runs on a Mac: %s', (navigator, expected) => {
  vi.stubGlobal('navigator', navigator)
  expect(isMacPlatform()).toBe(expected)
})

test('the phone shell lacks what only the desktop can do', () => {
  const commands = ['export-pdf', 'new-note', 'split-right', 'toggle-outline'].map((id) => ({ id }))
  expect([filterCommandsByCapability(commands), getNativePlatformName(), getNativePlugin('App')]).toEqual([
    commands,
    'web',
    undefined,
  ])
  const phoneRuntime: PhoneRuntime = { isNative: () => true, platformName: () => 'ios', plugins: { App: {} } }
  vi.stubGlobal('window', { phoneRuntime })
  expect([filterCommandsByCapability(commands), getNativePlatformName()]).toEqual([[{ id: 'new-note' }], 'ios'])
})
