import { z } from 'zod'
import { bytesSchema, nonEmptyStringSchema } from '../channels/index.ts'

const text = z.string()

export const saveImageSchema = z.object({
  buffer: bytesSchema,
  originalName: nonEmptyStringSchema,
  notePath: text.optional(),
})
export const saveImageFileSchema = z.object({ sourcePath: nonEmptyStringSchema, notePath: text.optional() })
export const addAttachmentSchema = z.object({ notePath: nonEmptyStringSchema, sourceFilePath: nonEmptyStringSchema })
export const addAttachmentFromBufferSchema = z.object({
  notePath: nonEmptyStringSchema,
  buffer: bytesSchema,
  fileName: nonEmptyStringSchema,
})
