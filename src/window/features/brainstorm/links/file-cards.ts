import {
  refPathAfterMove,
  resolveBoardRef,
  toVaultRefPath,
  vaultPathRef,
  type BrainstormBoard,
  type BrainstormCardInput,
  type BrainstormCardType,
  type BrainstormNode,
} from '#shared/brainstorm/index.ts'
import { stripKnownNoteSuffix } from '#core/note-files/index.ts'
import { vaultTree } from '#core/workspace/index.ts'
import { vaultFileUrl } from '#shared/asset-address.ts'
import { isDrawingPath, isImagePath, LOCKED_FILE_SUFFIX, pathBaseName, stripLockedSuffix } from '#shared/paths/index.ts'

const LONGEST_PREVIEW = 180

function nodeKindOfPath(file: string): BrainstormCardType {
  const path = stripLockedSuffix(file)
  if (isImagePath(path)) return 'image'
  if (isDrawingPath(path)) return 'excalidraw'
  if (/\.(?:webm|m4a|mp3|wav|ogg|flac)$/i.test(path)) return 'voice'
  return /^https?:\/\//i.test(path) ? 'link' : 'note'
}

/** A card for a file or an address that was dropped or chosen. */
export function nodeFromPath(path: string, x: number, y: number, vaultPath: string | null): BrainstormCardInput {
  const type = nodeKindOfPath(path)
  const title = stripKnownNoteSuffix(pathBaseName(path)) || path
  return { type, title, ref: type === 'link' ? { url: path } : vaultPathRef(path, vaultPath), x, y }
}

/** Returns the path of the card's file as the board stores it. */
export const nodeVaultPath = ({ ref }: Pick<BrainstormNode, 'ref'>): string | null =>
  ref?.vaultPath ?? ref?.path ?? null

/** Returns the absolute path of the card's file. The card goes on naming a file that was protected since, or opened. */
export function findCardFile({ ref }: Pick<BrainstormNode, 'ref'>, vaultPath: string | null): string | null {
  const path = resolveBoardRef(ref, vaultPath)
  if (!path) return null
  const { index } = vaultTree.getState()
  const plain = stripLockedSuffix(path)
  return [plain, plain + LOCKED_FILE_SUFFIX].find((one) => index?.find(one)) ?? path
}

/** Returns the same board if no card names the file. */
export function withFileMoved(
  board: BrainstormBoard,
  from: string,
  to: string,
  vaultPath: string | null,
): BrainstormBoard {
  const [old, next] = [from, to].map((path) => toVaultRefPath(path, vaultPath))
  if (!old || !next) return board
  const nodes = board.nodes.map((node) => {
    const path = node.ref?.vaultPath
    const moved = path && refPathAfterMove(path, old, next)
    return moved === path ? node : { ...node, ref: { ...node.ref, vaultPath: moved } }
  })
  return nodes.every((node, at) => node === board.nodes[at]) ? board : { ...board, nodes }
}

/** The address of a picture in the vault, to be drawn by `drawnAddress`; null for one outside. */
export function toAssetUrl(path: string, vaultPath: string | null): string | null {
  const inVault = vaultPath && toVaultRefPath(path, vaultPath)
  return inVault ? vaultFileUrl(inVault) : null
}

export const cardPreviewText = (text: string | undefined): string =>
  (text ?? '').replace(/\s+/g, ' ').trim().slice(0, LONGEST_PREVIEW)
