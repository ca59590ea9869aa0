import type { EditorView } from '@codemirror/view'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import type { SelectionTransformKind } from '#shared/channels/assistant.ts'

export const SELECTION_AI_TRANSFORM_TITLES: Record<SelectionTransformKind, string> = {
  proofread: 'Proofread',
  clarity: 'Improve clarity',
  shorten: 'Make shorter',
  summarize: 'Summarize',
  table: 'Convert to table',
  custom: 'Custom transform',
}

export const SELECTION_AI_TRANSFORM_KINDS = Object.keys(SELECTION_AI_TRANSFORM_TITLES) as SelectionTransformKind[]

export interface TransformRequest {
  kind: SelectionTransformKind
  /** The selection, in the document of the view. */
  from: number
  to: number
  view: EditorView
}

declare module '#core/registry/window-events.ts' {
  interface WindowEvents {
    /** Taken by the panel beside the same editor. */
    'yorv:selection-ai-transform': TransformRequest
  }
}

export const dispatchSelectionAiTransform =
  (kind: SelectionTransformKind) =>
  (view: EditorView): boolean => {
    const { from, to, empty } = view.state.selection.main
    if (!empty) sendWindowEvent('yorv:selection-ai-transform', { kind, from, to, view })
    return !empty
  }
