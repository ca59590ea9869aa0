import { vi } from 'vitest'

// By itself, `vi.waitFor` gives up after a second, and a busy machine may need that for a single key.
const { waitFor, waitUntil } = vi
const patiently = (options: Parameters<typeof waitFor>[1]) =>
  typeof options === 'number' ? options : { timeout: 15_000, ...options }
vi.waitFor = (callback, options) => waitFor(callback, patiently(options))
vi.waitUntil = (callback, options) => waitUntil(callback, patiently(options))
