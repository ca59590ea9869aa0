import type { TemplateUiRequest } from '../messages.ts'
import { askWindow } from '../window-requests.ts'

type Items = readonly unknown[]
type Display = Items | ((item: unknown, index: number, items: Items) => unknown)

async function askUser({ kind, ...payload }: TemplateUiRequest): Promise<unknown> {
  const { cancelled, value } = await askWindow(kind, payload)
  if (cancelled && payload.throwOnCancel) throw new Error(`Templater: ${kind} cancelled`)
  return cancelled ? null : (value ?? null)
}

const texts = (display: Display, items: Items) =>
  (typeof display === 'function' ? items.map(display) : display).map(String)
const optionalText = (value: unknown) => (value === undefined || value === null ? undefined : String(value))

/** `tp.system` */
export const tpSystemModule = () => ({
  prompt: (text: unknown = '', defaultValue?: unknown, throwOnCancel = false, multiline = false) =>
    askUser({
      kind: 'prompt',
      text: String(text),
      defaultValue: optionalText(defaultValue),
      multiline: Boolean(multiline),
      throwOnCancel: Boolean(throwOnCancel),
    }),
  suggester: (
    display: Display,
    items: Items,
    throwOnCancel = false,
    placeholder?: unknown,
    limit?: number,
    defaultValue?: unknown,
  ) =>
    askUser({
      kind: 'suggester',
      items: [...items],
      displayItems: texts(display, items),
      placeholder: optionalText(placeholder),
      limit,
      defaultValue: optionalText(defaultValue),
      throwOnCancel: Boolean(throwOnCancel),
    }),
  multi_suggester: (
    display: Display,
    items: Items,
    throwOnCancel = false,
    title?: unknown,
    limit?: number,
    defaultValues?: Items,
  ) =>
    askUser({
      kind: 'multi_suggester',
      items: [...items],
      displayItems: texts(display, items),
      title: optionalText(title),
      limit,
      defaultValues: defaultValues && [...defaultValues],
      throwOnCancel: Boolean(throwOnCancel),
    }),
  clipboard: async () => (await askWindow('clipboard')).value ?? '',
})
