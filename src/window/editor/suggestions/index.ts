import type { Extension } from '@codemirror/state'
import { ViewPlugin } from '@codemirror/view'
import { findAppBridge } from '#core/runtime/index.ts'
import { trackEvent } from '#core/telemetry/track-event.ts'
import { isLockedFilePath } from '#shared/paths/index.ts'
import { hasAutocorrectState, inlineAutocorrectExtension } from './inline-autocorrect.ts'
import { localSuggestionClient } from './local-suggestion-client.ts'
import { localSuggestionExtension } from './local-suggestions.ts'

export const corrections = (mode: 'suggest' | 'automatic'): Extension =>
  inlineAutocorrectExtension({
    mode,
    getSuggestions: async (word) => (await findAppBridge()?.inlineAutocorrectSuggestions?.(word))?.suggestions ?? [],
    onShown: () => trackEvent('inline_autocorrect_shown'),
    onAccepted: () => trackEvent('inline_autocorrect_accepted', { mode: 'tab' }),
    onAutomatic: () => trackEvent('inline_autocorrect_accepted', { mode: 'space' }),
  })

export const localSuggestions = (getNotePath: () => string | null): Extension => [
  localSuggestionExtension({
    async suggest(input, request) {
      const notePath = getNotePath()
      if (!notePath || isLockedFilePath(notePath)) return null
      return localSuggestionClient.suggest({ ...input, notePath }, request)
    },
    shouldSuggest: (state) => !hasAutocorrectState(state),
    isReady: () => localSuggestionClient.isReady && !isLockedFilePath(getNotePath() ?? ''),
    onShown: ({ latencyMs, source }) =>
      trackEvent('local_suggestion_shown', { latency_ms: Math.round(latencyMs), source }),
    onAccepted: (characters) => trackEvent('local_suggestion_accepted', { characters }),
    onDismissed: () => trackEvent('local_suggestion_dismissed'),
  }),
  ViewPlugin.define(() => {
    void localSuggestionClient.warmup()
    return {}
  }),
]
