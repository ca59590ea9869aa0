import { z } from 'zod'
import { nonEmptyStringSchema } from '../../channels/index.ts'

const text = z.string()

export const protectPathSchema = z.object({
  sourcePath: nonEmptyStringSchema,
  password: nonEmptyStringSchema,
  recoveryQuestions: z.array(z.object({ question: text, answer: text })).optional(),
})
export const protectedAccessSchema = z.object({
  containerPath: nonEmptyStringSchema,
  password: text.optional(),
  recoveryAnswers: z.array(text).optional(),
})
