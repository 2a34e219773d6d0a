import type { Extension } from '@codemirror/state'
import { type CSSProperties, lazy, memo, type Ref, Suspense, useState } from 'react'

import { cn } from '../classes'
import type { ScrollToLine } from './hooks'

type Program = typeof import('./Editor')
let program: Program | undefined
const load = async (): Promise<Program> => (program = await import('./Editor'))
const LazyEditor = lazy(load)

/** Position of a reader in a text, which `goTo` restores. */
export interface TextPlace {
  /** The line of the cursor, or the first visible one if that is out of view; counted from 1. */
  line: number
  /** Distance of the line from the top of the visible area, in pixels. */
  top: number
}

export interface CodeEditorHandle {
  scrollToLine: ScrollToLine
  getPlace: () => TextPlace | undefined
  /** Puts the cursor at the end of the line. */
  goTo: (place: TextPlace) => void
  focus: () => void
  /** Opens the search panel and focuses its field. */
  openSearch: () => void
}

export interface CodeEditorProps {
  value: string
  /**
   * For callers whose `value` doesn't follow `onChange`: a changed number means that `value` was loaded anew, even if
   * the text is the same as before.
   */
  loads?: number
  /** Name or file extension of a language. */
  language: string
  /** Default: the theme of the page. A CodeMirror extension brings its own colours. */
  theme?: 'light' | 'dark' | Extension
  fontSize?: number
  editable?: boolean
  /** Focuses the editor when it mounts. */
  autoFocus?: boolean
  readOnly?: boolean
  onChange?: (text: string) => void
  onSave?: (text: string) => void
  onBlur?: (text: string) => void
  onHeightChange?: (pixels: number) => void
  height?: string
  minHeight?: string
  maxHeight?: string
  /** Makes the editor as high as its text; otherwise a long text scrolls inside. */
  expanded?: boolean
  /** Wraps long lines. */
  wrapped?: boolean
  options?: {
    lineNumbers?: boolean
    /** Keyboard shortcuts of a code editor: search, indenting, folding, moving lines. */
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

/** A source code editor (CodeMirror). It is loaded on first use; until then the text is shown without highlighting. */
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
