import { z } from 'zod'
import { bytesSchema, nonEmptyStringSchema } from '../../channels/index.ts'

const text = z.string()

export const freshVaultSchema = z.object({
  seedFiles: z.array(z.object({ name: nonEmptyStringSchema, content: text })),
  dirName: nonEmptyStringSchema.optional(),
})

const isSafeSegment = (segment: string) =>
  segment !== '.' && segment !== '..' && !/[/\\\u0000-\u001f\u007f-\u009f]/.test(segment)

export const renameFileSchema = z.object({
  oldPath: nonEmptyStringSchema,
  newName: nonEmptyStringSchema.refine(isSafeSegment, 'newName must be a single safe path segment'),
})
export const writeFileSchema = z.object({ path: nonEmptyStringSchema, content: text })
export const moveFilesSchema = z.object({ paths: z.array(nonEmptyStringSchema), targetDir: nonEmptyStringSchema })
export const importExternalFileSchema = z.object({ sourcePath: nonEmptyStringSchema, targetDir: nonEmptyStringSchema })
export const createFolderSchema = z.object({ parentPath: nonEmptyStringSchema, folderName: nonEmptyStringSchema })

export const confirmDialogSchema = z.object({ title: text, message: text, buttons: z.array(text).optional() })
export const exportHtmlSchema = z.object({ html: text, suggestedName: nonEmptyStringSchema })
export const exportMarkdownSchema = z.object({ content: text, suggestedName: nonEmptyStringSchema })
export const exportDrawingSchema = z.object({ bytes: bytesSchema, suggestedName: nonEmptyStringSchema })
