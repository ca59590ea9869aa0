import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import { tags } from '@lezer/highlight'

/** Returns a colour of the palette. Most palettes define only four, and take the others from the theme. */
const color = (name: string, otherwise: string) => `var(--syntax-${name}, var(--${otherwise}))`

export const editorSyntaxColors = syntaxHighlighting(
  HighlightStyle.define([
    {
      tag: [tags.keyword, tags.controlKeyword, tags.operatorKeyword, tags.definitionKeyword, tags.moduleKeyword],
      color: 'var(--syntax-keyword)',
    },
    { tag: [tags.string, tags.special(tags.string)], color: 'var(--syntax-string)' },
    { tag: [tags.number, tags.integer, tags.float, tags.bool, tags.null], color: 'var(--syntax-number)' },
    {
      tag: [tags.comment, tags.lineComment, tags.blockComment, tags.docComment],
      color: color('comment', 'text-3'),
      fontStyle: 'italic',
    },
    {
      tag: [
        tags.function(tags.variableName),
        tags.function(tags.definition(tags.variableName)),
        tags.definition(tags.variableName),
        tags.propertyName,
      ],
      color: color('function', 'syntax-name'),
    },
    { tag: [tags.typeName, tags.className, tags.namespace], color: color('type', 'syntax-name') },
    { tag: tags.operator, color: color('operator', 'text-2') },
    { tag: tags.punctuation, color: color('punctuation', 'text-2') },
    { tag: [tags.meta, tags.annotation], color: color('meta', 'text-3') },
    { tag: [tags.attributeName, tags.tagName], color: color('attribute', 'syntax-name') },
    { tag: tags.attributeValue, color: color('attribute-value', 'syntax-string') },
    { tag: tags.self, color: color('self', 'syntax-keyword') },
    { tag: tags.regexp, color: color('regexp', 'syntax-string') },
  ]),
)
