import { fstatSync, readSync } from 'node:fs'

/**
 * Reads an open file from the given place to its end. The file may be deleted already: by its path in /proc some disks
 * wouldn't open it again.
 */
export function readOpened(descriptor: number, from = 0): Buffer {
  const bytes = Buffer.alloc(Math.max(0, fstatSync(descriptor).size - from))
  for (let length = 0; length < bytes.length;) {
    const added = readSync(descriptor, bytes, length, bytes.length - length, from + length)
    if (added === 0) return bytes.subarray(0, length)
    length += added
  }
  return bytes
}
