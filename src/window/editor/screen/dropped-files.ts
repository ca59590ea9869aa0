import { FILE_DRAG_TYPE } from '#core/workspace/index.ts'
import { embedKindOf } from '../embeds/attachments/attachment-kind.ts'
import { imageLink } from '../extensions/search/index.ts'

export type NamedFile = Pick<File, 'name' | 'type'>
type DraggedItem = Pick<DataTransferItem, 'kind' | 'type'>

/** What the data of a drag tells before the drop. */
export interface DragContent {
  types: readonly string[]
  files: ArrayLike<NamedFile>
  items: ArrayLike<DraggedItem>
}

export const isExternalFileDrag = ({ types }: Pick<DragContent, 'types'>): boolean =>
  types.includes('Files') && !types.includes(FILE_DRAG_TYPE)

export const isImageFile = ({ name, type }: NamedFile): boolean =>
  type.startsWith('image/') || embedKindOf(name) === 'image'

export const isEmbeddableFile = ({ name, type }: NamedFile): boolean =>
  type === 'application/pdf' || type.startsWith('video/') || ['pdf', 'video'].includes(embedKindOf(name))

export const droppableFiles = <Dropped extends NamedFile>(files: ArrayLike<Dropped>): Dropped[] =>
  Array.from(files).filter((file) => isImageFile(file) || isEmbeddableFile(file))

export function dragHasDroppableFiles(
  drag: DragContent,
  isWantedFile: (file: NamedFile) => boolean,
  isWantedItem: (item: DraggedItem) => boolean,
): boolean {
  if (!isExternalFileDrag(drag)) return false
  if (drag.files.length) return Array.from(drag.files).some(isWantedFile)
  return Array.from(drag.items).some((item) => item.kind === 'file' && isWantedItem(item))
}

export const isImageDrag = (drag: DragContent): boolean =>
  dragHasDroppableFiles(drag, isImageFile, ({ type }) => type.startsWith('image/'))

export function isMediaDrag(drag: DragContent): boolean {
  const isMedia = ({ type }: DraggedItem) => type === 'application/pdf' || type.startsWith('video/')
  if (!isExternalFileDrag(drag)) return false
  if (dragHasDroppableFiles(drag, isEmbeddableFile, isMedia)) return true
  // During the drag, the browser may not know a file's type yet.
  const items = Array.from(drag.items)
  return !drag.files.length && (!items.length || items.some(({ kind, type }) => kind === 'file' && !type))
}

export const droppedFileMarkdown = (file: NamedFile, relativePath: string): string =>
  `${isImageFile(file) ? imageLink(relativePath) : `![[${relativePath}]]`}\n`

/** The browser's name for a picture that was copied from within a program, and not as a file. */
const PICTURE_WITHOUT_FILE = 'image.png'

export const copiedFiles = <Copied extends NamedFile>(files: ArrayLike<Copied>): Copied[] =>
  files.length === 1 && files[0]!.name === PICTURE_WITHOUT_FILE ? [] : Array.from(files)
