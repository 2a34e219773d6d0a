import { type Ref, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

import { NoteEditor } from './NoteEditor'

export interface RichEditorHandle {
  /** The note as Markdown; what was not touched is as it was read. */
  getMarkdown: () => string
  /** Another text for the same note, such as one that another program has written. Nothing is reported. */
  setText: (text: string) => void
  clear: () => void
  focus: () => void
  /** `lineNumber` counts the lines of the Markdown from 1. */
  scrollToLine: (lineNumber: number, options?: { highlight?: boolean; lineContent?: string }) => void
}

export interface RichEditorProps {
  ref?: Ref<RichEditorHandle>
  /** The note as it is opened. Another note needs another `key`, another text for the same one `setText`. */
  initialText: string
  /**
   * The user has changed something. `getMarkdown` answers at any time, also when the editor is closed already; ask it when the
   * text is stored, not at each letter.
   */
  onChange?: (getMarkdown: () => string) => void
  editable?: boolean
  placeholder?: string
  isFullWidth?: boolean
  fontFamily?: 'default' | 'serif'
  /** In pixels. */
  fontSize?: number
  isOutlineShown?: boolean
}

/** A Markdown note as it looks. */
export function RichEditor({ ref, initialText, onChange }: RichEditorProps) {
  const [editor] = useState(() => new NoteEditor(initialText))
  const host = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => editor.show(host.current!), [editor])

  const latestOnChange = useLatest(onChange)
  // For good: a picture may arrive while the page is hidden.
  useEffect(
    () => editor.reportTo(() => latestOnChange.current?.(editor.getMarkdown)),
    [editor, latestOnChange],
  )

  useImperativeHandle(
    ref,
    () => ({
      getMarkdown: editor.getMarkdown,
      setText: editor.setText,
      clear: () => editor.setText(''),
      focus: () => editor.tiptap.view.focus(),
      scrollToLine: () => {},
    }),
    [editor],
  )

  return <div ref={host} className="rich-editor-wrapper h-full overflow-y-auto" />
}
