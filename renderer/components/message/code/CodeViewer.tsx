import './code.css'

import { type ClipboardEvent, type CSSProperties, memo, useEffect, useMemo, useRef, useState } from 'react'

import { cn, isProse, uuid } from '@renderer/components/kit'

import { useCodeStyle } from './CodeStyleProvider'
import { LinesInSight } from './LinesInSight'
import { AllLines } from './AllLines'
import { saveSelection, textOfSelection } from './selection'
import { useCodeHighlight } from './useCodeHighlight'

export interface CodeViewerProps {
  value: string
  /** Any name of the language; an unknown one is shown without colours. */
  language: string
  fontSize?: number
  height?: CSSProperties['height']
  /** In pixels; longer texts scroll inside. */
  maxHeight?: number
  /** As high as its text; otherwise it scrolls by itself. */
  expanded?: boolean
  wrapped?: boolean
  className?: string
  options?: { lineNumbers?: boolean }
}

const FONT_SIZE = 13
/** Beyond this nobody reads, and colours would only take memory. */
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
  const [lastInSight, setLastInSight] = useState(0)
  const isColoured = value.length <= MAX_COLOURED
  useEffect(() => {
    if (isColoured && lastInSight > 0) highlightLines(lastInSight)
  }, [isColoured, highlightLines, lastInSight])

  const viewer = useRef<HTMLDivElement>(null)
  const copy = (event: ClipboardEvent) => {
    const selection = !expanded && viewer.current && saveSelection(viewer.current)
    if (!selection) return
    event.clipboardData.setData('text/plain', textOfSelection(rawLines, selection))
    event.preventDefault()
  }

  const lineHeight = Math.round(fontSize * 1.6)
  const rowAt = (index: number) => ({
    index,
    rawLine: rawLines[index] ?? '',
    tokenLine: tokenLines[index],
    highlightEnabled: isColoured,
    showLineNumbers: Boolean(options?.lineNumbers),
  })
  const Lines = expanded ? AllLines : LinesInSight
  return (
    <div
      ref={viewer}
      className={cn('code-viewer', className)}
      data-expanded={expanded}
      data-wrapped={wrapped}
      data-prose={isProse(language)}
      tabIndex={0}
      style={{
        ...frameStyle,
        fontSize,
        lineHeight: `${lineHeight}px`,
        height,
        maxHeight,
        // Only where it is used, because all lines are styled anew when it changes.
        ...(options?.lineNumbers && ({ '--gutter': `${String(rawLines.length).length}ch` } as CSSProperties)),
      }}
      onCopy={copy}
    >
      <Lines
        viewer={viewer}
        rawLines={rawLines}
        lineHeight={lineHeight}
        wrapped={wrapped}
        rowAt={rowAt}
        onSight={setLastInSight}
      />
    </div>
  )
})
