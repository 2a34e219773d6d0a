import './diff.css'

import { Columns2Icon, Rows2Icon } from 'lucide-react'
import { memo, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { getLanguageByFilePath, uuid } from '@renderer/components/kit'

import { useCodeStyle } from '../../code/CodeStyleProvider'
import { useCodeHighlight } from '../../code/useCodeHighlight'
import { VirtualizedRow } from '../../code/VirtualizedRow'
import { type DiffLine, diffLines } from './diffLines'

interface Hunk {
  oldString?: string
  newString?: string
}

type DiffStyle = 'unified' | 'split'

interface AgentFileDiffRendererProps {
  filePath?: string
  hunks: readonly Hunk[]
}

/** What an edit has changed, as one column or with both versions side by side. */
export default function AgentFileDiffRenderer({ filePath = '', hunks }: AgentFileDiffRendererProps) {
  const [diffStyle, setDiffStyle] = useState<DiffStyle>('unified')
  const { frameStyle } = useCodeStyle()
  if (hunks.length === 0) return null
  return (
    <div className="file-diff group/diff" style={frameStyle}>
      <DiffStyleToggle
        diffStyle={diffStyle}
        onToggle={() => setDiffStyle(diffStyle === 'unified' ? 'split' : 'unified')}
      />
      {hunks.map((hunk, index) => (
        <AgentFileDiffHunkView
          key={index}
          language={getLanguageByFilePath(filePath)}
          diffStyle={diffStyle}
          {...hunk}
        />
      ))}
    </div>
  )
}

function DiffStyleToggle({ diffStyle, onToggle }: { diffStyle: DiffStyle; onToggle: () => void }) {
  const { t } = useTranslation()
  const Glyph = diffStyle === 'unified' ? Columns2Icon : Rows2Icon
  return (
    <button
      type="button"
      data-ui="chat.diff-style-toggle"
      aria-label={t('code_block.split.label')}
      aria-pressed={diffStyle === 'split'}
      className="absolute top-2 right-2 z-1 flex size-6 items-center justify-center rounded-md bg-card text-muted-foreground opacity-0 transition-opacity duration-200 group-hover/diff:opacity-60 hover:text-foreground hover:opacity-100 focus-visible:opacity-100"
      onClick={onToggle}
    >
      <Glyph size={14} aria-hidden />
    </button>
  )
}

interface HunkViewProps extends Hunk {
  language: string
  diffStyle: DiffStyle
}

const AgentFileDiffHunkView = memo(function AgentFileDiffHunkView({
  oldString = '',
  newString = '',
  language,
  diffStyle,
}: HunkViewProps) {
  // Where only one of two texts ends with a line feed, that is a change like any other.
  const isClosed = [oldString, newString].every((text) => !text || text.endsWith('\n'))
  const before = useColouredLines(oldString, isClosed, language)
  const after = useColouredLines(newString, isClosed, language)
  const lines = useMemo(() => diffLines(before.lines, after.lines), [before.lines, after.lines])
  const cell = ({ kind, ...line }: DiffLine, isOld: boolean) => {
    const side = isOld ? before : after
    const place = (isOld ? line.old : line.new)!
    return (
      <div data-kind={kind}>
        <VirtualizedRow
          index={place}
          rawLine={side.lines[place]!}
          tokenLine={side.colours[place]}
          highlightEnabled
          showLineNumbers={false}
        />
      </div>
    )
  }
  return diffStyle === 'unified' ? (
    <div className="code-lines diff-lines">
      {lines.map((line, index) => (
        <div key={index}>{cell(line, line.kind === 'removed')}</div>
      ))}
    </div>
  ) : (
    <div className="code-lines diff-lines diff-columns">
      {pairLines(lines).map(([old, added], index) => (
        <div key={index} className="contents">
          {old ? cell(old, true) : <div data-kind="none" />}
          {added ? cell(added, false) : <div data-kind="none" />}
        </div>
      ))}
    </div>
  )
})

/** What was taken out stands beside what has come in its place. */
function pairLines(lines: readonly DiffLine[]): [DiffLine | undefined, DiffLine | undefined][] {
  const pairs: [DiffLine | undefined, DiffLine | undefined][] = []
  let firstOpen = 0
  for (const line of lines) {
    if (line.kind === 'same') {
      pairs.push([line, line])
      firstOpen = pairs.length
    } else if (line.kind === 'removed') pairs.push([line, undefined])
    else {
      const open = pairs.findIndex(([, added], index) => index >= firstOpen && !added)
      if (open < 0) pairs.push([undefined, line])
      else pairs[open] = [pairs[open]![0], line]
    }
  }
  return pairs
}

const NO_LINES: string[] = []

function useColouredLines(text: string, isClosed: boolean, language: string) {
  const [callerId] = useState(uuid)
  const lines = useMemo(() => {
    if (!text) return NO_LINES
    const all = text.split(/\r?\n/)
    return isClosed ? all.slice(0, -1) : all
  }, [text, isClosed])
  const { tokenLines, highlightLines } = useCodeHighlight({ rawLines: lines, language, callerId })
  useEffect(() => {
    if (lines.length > 0) highlightLines(lines.length)
  }, [highlightLines, lines])
  return { lines, colours: tokenLines }
}
