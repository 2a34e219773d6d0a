import './code.css'

import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual'
import {
  type ClipboardEvent,
  type CSSProperties,
  memo,
  type RefObject,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react'

import { cn, uuid } from '@renderer/components/kit'

import { saveSelection, textOfSelection } from './selection'
import { useCodeHighlight } from './useCodeHighlight'
import { VirtualizedRow } from './VirtualizedRow'
import { useCodeStyle } from './CodeStyleProvider'

export interface CodeViewerProps {
  value: string
  /** Any name of the language; an unknown one is shown without colours. */
  language: string
  fontSize?: number
  height?: CSSProperties['height']
  /** In pixels; longer texts scroll inside. */
  maxHeight?: number
  /** As high as its text, and all of it in the page. */
  expanded?: boolean
  wrapped?: boolean
  className?: string
  options?: { lineNumbers?: boolean }
}

const FONT_SIZE = 13
/** Lines drawn, and coloured, beyond those in sight. */
const MARGIN = 20
/** Beyond this nobody reads, and colouring would only take memory. */
const MAX_COLOURED = 1_000_000

/** Shows code and other long texts, also while they grow. */
export const CodeViewer = memo(function CodeViewer({
  value,
  language,
  fontSize = FONT_SIZE,
  height,
  maxHeight,
  expanded = false,
  wrapped = false,
  className,
  options,
}: CodeViewerProps) {
  const [callerId] = useState(uuid)
  const { frameStyle } = useCodeStyle()
  const rawLines = useMemo(() => value.split(/\r?\n/), [value])
  const { tokenLines, highlightLines } = useCodeHighlight({ rawLines, language, callerId })
  const viewer = useRef<HTMLDivElement>(null)
  const lineHeight = Math.round(fontSize * 1.6)
  const selectedLines = useSelectedLines(viewer, !expanded)

  // oxlint-disable-next-line react/incompatible-library -- its functions are used here only, never memoised
  const rows = useVirtualizer<HTMLDivElement, HTMLDivElement>({
    enabled: !expanded,
    count: rawLines.length,
    getScrollElement: () => viewer.current,
    estimateSize: () => lineHeight,
    overscan: MARGIN,
    rangeExtractor: (range: Range) => withLines(defaultRangeExtractor(range), selectedLines, range.count),
  })
  const items = rows.getVirtualItems()
  const isColoured = value.length <= MAX_COLOURED
  const lastLine = expanded ? rawLines.length : (items.at(-1)?.index ?? 0) + MARGIN
  useEffect(() => {
    if (isColoured) highlightLines(lastLine)
  }, [isColoured, highlightLines, lastLine])

  const copy = (event: ClipboardEvent) => {
    const selection = !expanded && viewer.current && saveSelection(viewer.current)
    if (!selection) return
    event.clipboardData.setData('text/plain', textOfSelection(rawLines, selection))
    event.preventDefault()
  }

  const rowAt = (index: number) => ({
    index,
    rawLine: rawLines[index] ?? '',
    tokenLine: tokenLines[index],
    highlightEnabled: isColoured,
    showLineNumbers: Boolean(options?.lineNumbers),
  })
  const longest = useMemo(() => rawLines.reduce((most, { length }) => Math.max(most, length), 0), [rawLines])
  const size = {
    '--gutter': `${String(rawLines.length).length}ch`,
    ...(!expanded && {
      height: rows.getTotalSize(),
      minWidth: wrapped ? undefined : `calc(${longest}ch + 4em)`,
    }),
  } as CSSProperties
  return (
    <div
      ref={viewer}
      className={cn('code-viewer', className)}
      data-expanded={expanded}
      data-wrapped={wrapped}
      tabIndex={0}
      style={{ ...frameStyle, fontSize, lineHeight: `${lineHeight}px`, height, maxHeight }}
      onCopy={copy}
    >
      <div className="code-lines" style={size}>
        {expanded
          ? rawLines.map((_, index) => <VirtualizedRow key={index} {...rowAt(index)} />)
          : items.map(({ index, start }) => (
              <VirtualizedRow
                key={index}
                {...rowAt(index)}
                top={start}
                ref={wrapped ? rows.measureElement : undefined}
              />
            ))}
      </div>
    </div>
  )
})

const NO_LINES: readonly number[] = []

/** The first and last selected line have to stay in the page, or the selection would go with them. */
function useSelectedLines(viewer: RefObject<HTMLElement | null>, isWatching: boolean): readonly number[] {
  const [lines, setLines] = useState(NO_LINES)
  useEffect(() => {
    if (!isWatching) return
    const watch = () => {
      const selection = viewer.current && saveSelection(viewer.current)
      const next = selection ? [selection.startLine, selection.endLine] : NO_LINES
      setLines((current) => (current.join() === next.join() ? current : next))
    }
    document.addEventListener('selectionchange', watch)
    return () => document.removeEventListener('selectionchange', watch)
  }, [viewer, isWatching])
  return lines
}

const withLines = (range: number[], lines: readonly number[], count: number): number[] =>
  [...new Set([...range, ...lines.filter((line) => line < count)])].toSorted((a, b) => a - b)
