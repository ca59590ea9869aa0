import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import { tags } from '@lezer/highlight'

/** Names for the style sheet; the colours are the theme's. */
const style = HighlightStyle.define([
  { tag: tags.heading1, class: 'cm-md-h1' },
  { tag: tags.heading2, class: 'cm-md-h2' },
  { tag: tags.heading3, class: 'cm-md-h3' },
  { tag: [tags.heading4, tags.heading5, tags.heading6], class: 'cm-md-h4' },
  { tag: tags.strong, class: 'cm-md-strong' },
  { tag: tags.emphasis, class: 'cm-md-emphasis' },
  { tag: tags.strikethrough, class: 'cm-md-strikethrough' },
  { tag: tags.link, class: 'cm-md-link' },
  { tag: tags.monospace, class: 'cm-md-mono' },
  { tag: [tags.processingInstruction, tags.url, tags.labelName, tags.contentSeparator], class: 'cm-md-syntax' },
  { tag: [tags.keyword, tags.operatorKeyword, tags.modifier], class: 'cm-code-keyword' },
  { tag: [tags.string, tags.regexp, tags.special(tags.string)], class: 'cm-code-string' },
  { tag: [tags.number, tags.bool, tags.null, tags.atom], class: 'cm-code-number' },
  { tag: [tags.function(tags.variableName), tags.definition(tags.variableName), tags.typeName, tags.className, tags.tagName, tags.propertyName], class: 'cm-code-name' },
  { tag: [tags.comment, tags.meta], class: 'cm-code-comment' },
])

export const markdownStyle = syntaxHighlighting(style)
