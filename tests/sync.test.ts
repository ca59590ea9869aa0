import { afterEach, expect, test } from 'vitest'
import { type Devices, startDevices } from './sync-service/devices.ts'

let devices: Devices
afterEach(() => devices?.close())

test('two devices run side by side, each with its own notes', async () => {
  devices = await startDevices()
  const [a, b] = await Promise.all([devices.start({ notes: { 'Plan.md': 'Running water.' } }), devices.start()])
  await a.openNote('Plan', 'Running water')
  expect(await b.row('Plan').count()).toBe(0)
})
