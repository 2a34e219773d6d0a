import type { Extension } from '@codemirror/state'
import { type CSSProperties, lazy, memo, type Ref, Suspense, useState } from 'react'

import { cn } from '../classes'
import type { ScrollToLine } from './hooks'

type Program = typeof import('./Editor')
let program: Program | undefined
const load = async (): Promise<Program> => (program = await import('./Editor'))
const LazyEditor = lazy(load)

/** Where somebody is in a text. */
export interface TextPlace {
  /** The line with the cursor, or the first in sight; counted from 1. */
  line: number
  /** How far below the upper edge it stands, in pixels. */
  top: number
}

export interface CodeEditorHandle {
  scrollToLine: ScrollToLine
  getPlace: () => TextPlace | undefined
  /** Puts the cursor at the end of the line. */
  goTo: (place: TextPlace) => void
  focus: () => void
  /** With the keyboard in its field. */
  openSearch: () => void
}

export interface CodeEditorProps {
  value: string
  /** For a `value` that doesn't follow `onChange`: another number says that it is new, also where it reads as it did before. */
  loads?: number
  /** A language's name, or a file ending. */
  language: string
  /** Follows the page when absent; an extension of the editor framework brings colours of its own. */
  theme?: 'light' | 'dark' | Extension
  fontSize?: number
  editable?: boolean
  /** Takes the keys as soon as it is there. */
  autoFocus?: boolean
  readOnly?: boolean
  onChange?: (text: string) => void
  onSave?: (text: string) => void
  onBlur?: (text: string) => void
  onHeightChange?: (pixels: number) => void
  height?: string
  minHeight?: string
  maxHeight?: string
  /** As high as its text; otherwise a long text scrolls inside. */
  expanded?: boolean
  /** Long lines break. */
  wrapped?: boolean
  options?: {
    lineNumbers?: boolean
    /** The keys of a code editor: search, indenting, folding, moving lines. */
    keymap?: boolean
    /** The text is still being written by a model. */
    stream?: boolean
    lint?: boolean
  }
  languageConfig?: unknown
  placeholder?: string
  'aria-label'?: string
  className?: string
  style?: CSSProperties
  ref?: Ref<CodeEditorHandle>
}

export const DEFAULT_FONT_SIZE = 13
const LINES_BEFORE_LOADED = 200

/** Edits and shows source text. */
export const CodeEditor = memo(function CodeEditor(props: CodeEditorProps) {
  const { value, className, style, fontSize = DEFAULT_FONT_SIZE, height, minHeight, maxHeight } = props
  const [Editor] = useState(() => program?.default ?? LazyEditor)
  return (
    <Suspense
      fallback={
        <pre
          aria-busy
          className={cn('overflow-hidden px-4 py-1 font-mono', className)}
          style={{ fontSize, lineHeight: 1.5, height, minHeight, maxHeight, ...style }}
        >
          {value.split(/\r\n?|\n/, LINES_BEFORE_LOADED).join('\n')}
        </pre>
      }
    >
      <Editor {...props} />
    </Suspense>
  )
})
