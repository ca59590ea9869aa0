import { readSync } from 'node:fs'

const PIECE = 64 * 1024

/**
 * Reads an open file from the given place to its end. The file may be deleted already: then some disks tell neither its
 * size nor open it again by its path in /proc.
 */
export function readOpened(descriptor: number, from = 0): Buffer {
  const pieces: Buffer[] = []
  for (let at = from; ;) {
    const piece = Buffer.alloc(PIECE)
    const length = readSync(descriptor, piece, 0, PIECE, at)
    if (length === 0) return Buffer.concat(pieces)
    pieces.push(piece.subarray(0, length))
    at += length
  }
}
