import type { TemplateHostOperation, TemplateSideEffect, TemplateWorkerMessage } from '#workers/templates/messages.ts'

type Check = (value: unknown) => boolean

const anything: Check = () => true
const isText: Check = (value) => typeof value === 'string'
const isSwitch: Check = (value) => typeof value === 'boolean'
const isNumber: Check = Number.isFinite
const isListOf =
  (check: Check): Check =>
  (value) =>
    Array.isArray(value) && value.every(check)
const isEither =
  (...checks: Check[]): Check =>
  (value) =>
    checks.some((check) => check(value))
const isOptional = (check: Check) => isEither(check, (value) => value === undefined || value === null)
const hasFields =
  (fields: Record<string, Check>): Check =>
  (value) =>
    typeof value === 'object' &&
    value !== null &&
    Object.entries(fields).every(([name, check]) => check((value as Record<string, unknown>)[name]))

const isFileRef = hasFields({ path: isText, basename: isText, name: isText })
const isCursor = hasFields({ index: isNumber, order: isNumber })
const choice = { items: isListOf(anything), displayItems: isListOf(isText), limit: isOptional(isNumber) }

const requests: Record<TemplateHostOperation, Check> = {
  prompt: hasFields({ text: isText, defaultValue: isOptional(isText), multiline: isSwitch, throwOnCancel: isSwitch }),
  suggester: hasFields({
    ...choice,
    placeholder: isOptional(isText),
    defaultValue: isOptional(isText),
    throwOnCancel: isSwitch,
  }),
  multi_suggester: hasFields({
    ...choice,
    title: isOptional(isText),
    defaultValues: isOptional(isListOf(anything)),
    throwOnCancel: isSwitch,
  }),
  clipboard: anything,
  file_exists: isText,
  file_find_tfile: isText,
  file_content: isText,
  include: isText,
}

const sideEffects: Record<TemplateSideEffect['op'], Check> = {
  cursor_append: hasFields({ content: isText }),
  frontmatter_set: hasFields({ key: isText, value: anything }),
  frontmatter_delete: hasFields({ key: isText }),
  rename: isText,
  move: isText,
  create_new: hasFields({
    template: isEither(isText, isFileRef),
    filename: isOptional(isText),
    folder: isOptional(isText),
    openNew: isSwitch,
  }),
}

/** The check of the payload, by the operation that the message names. */
const byOperation =
  (operations: Record<string, Check>): Check =>
  (message) => {
    const { op, payload } = message as { op?: unknown; payload?: unknown }
    return typeof op === 'string' && Object.hasOwn(operations, op) && operations[op]!(payload)
  }

const messages: Record<TemplateWorkerMessage['type'], Check> = {
  host_request: (message) => hasFields({ id: isNumber })(message) && byOperation(requests)(message),
  side_effect: byOperation(sideEffects),
  log: hasFields({ line: isText }),
  result: hasFields({ output: isText, cursors: isListOf(isCursor) }),
  error: hasFields({ message: isText }),
}

/** Validates a message, since a script can send anything. Returns null if it isn't one of our messages. */
export function readWorkerMessage(data: unknown): TemplateWorkerMessage | null {
  if (!hasFields({ type: isText })(data)) return null
  const message = data as TemplateWorkerMessage
  return Object.hasOwn(messages, message.type) && messages[message.type](message) ? message : null
}
