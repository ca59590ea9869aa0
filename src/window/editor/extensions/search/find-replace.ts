import { search } from '@codemirror/search'
import type { Extension } from '@codemirror/state'
import { findKeymap, replaceRowField, searchMatchCentering } from './find-commands.ts'
import { createSearchPanel } from './search-panel.ts'

export const findReplaceExtension = (): Extension => [
  search({ top: true, literal: true, createPanel: createSearchPanel, scrollToMatch: searchMatchCentering }),
  replaceRowField,
  findKeymap,
]
