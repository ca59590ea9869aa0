import './note.css'
import { EditorState } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { useEffect, useRef } from 'react'
import { previewModeFacet } from '../extensions/live-preview/index.ts'
import { livePreviewExtensions } from '../extensions/live-preview/live-preview-extensions.ts'
import { editorSyntaxColors, lineDirectionPlugin, markdownLanguageSupport } from '../extensions/setup/index.ts'

interface MarkdownSampleProps {
  text: string
  label: string
  /** Shows the Markdown source. */
  isRaw?: boolean
}

const locked = [EditorState.readOnly.of(true), EditorView.editable.of(false)]
const formatted = [livePreviewExtensions, previewModeFacet.of(true)]

/** Shows a read-only text as it would look in a note. */
export default function MarkdownSample({ text, label, isRaw = false }: MarkdownSampleProps) {
  const host = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const view = new EditorView({
      parent: host.current!,
      doc: text,
      extensions: [
        markdownLanguageSupport(),
        editorSyntaxColors,
        EditorView.lineWrapping,
        EditorView.perLineTextDirection.of(true),
        lineDirectionPlugin,
        EditorView.contentAttributes.of({ 'aria-label': label, tabindex: '0' }),
        locked,
        isRaw ? [] : formatted,
      ],
    })
    return () => view.destroy()
  }, [text, label, isRaw])
  return (
    <div className="editor-screen">
      <div className="note-area">
        <div className="note-surface" ref={host} />
      </div>
    </div>
  )
}
