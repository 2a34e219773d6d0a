import { type ReactNode, use, useMemo, useRef, useState } from 'react'

import type { PreviewHandle } from '@renderer/components/diagrams'
import { askToDrop, CodeEditor } from '@renderer/components/kit'
import { useMessageRenderConfig, useOptionalMessageListActions } from '@renderer/components/message-list'
import { usePreference } from '@renderer/hooks/usePreference'

import { DrawsWholeContext } from '../DrawsWholeContext'
import { IsStreamingContext, useChatMarkdownRender } from '../markdown/context'
import { useRequestScrollReadingControl } from '../scroll'
import { canRun, CodeRun } from './CodeRun'
import { useCodeDraft } from './codeDrafts'
import { useCodeStyle } from './CodeStyleProvider'
import { CodeViewer } from './CodeViewer'
import { getSpecialKind, SpecialView } from './specialViews'
import { CodeTools, type CodeViewMode } from './toolbar/CodeTools'
import { useHasBeenIdle } from './useHasBeenIdle'

export interface CodeBlockProps {
  /** Names the block when a new version of its code is written back into the message. */
  id?: string
  code: string
  language?: string
  /** Where it belongs, if the text says so. */
  fileName?: string
  /** The code isn't finished: the text ends in it. */
  isOpen?: boolean
}

/** So high is a long block that is folded. */
const FOLDED_HEIGHT = 350

/** Code in a message, with its colours, and as the picture that it describes. */
export function CodeBlock({ id, code, language = 'text', fileName, isOpen = false }: CodeBlockProps) {
  const { frameStyle } = useCodeStyle()
  const { fontSize, codeFancyBlock } = useMessageRenderConfig()
  const [wrapsByDefault] = usePreference('chat.code.wrap')
  const [wrapChoice, setWrapChoice] = useState<boolean>()
  // Nobody scrolls in a picture.
  const isWrapped = use(DrawsWholeContext) || (wrapChoice ?? wrapsByDefault)
  const [isFolded, setIsFolded] = useState(false)

  const text = useChatMarkdownRender()
  const actions = useOptionalMessageListActions()
  const isStreaming = isOpen && use(IsStreamingContext)
  const specialKind = codeFancyBlock ? getSpecialKind(language, code) : undefined
  const canEdit = Boolean(actions?.saveCodeBlock && text && id)
  const [draft, keepDraft] = useCodeDraft(canEdit ? `${text!.blockId}:${id}` : undefined, code)
  const [chosenMode, setChosenMode] = useState<CodeViewMode | undefined>(
    draft === undefined ? undefined : 'edit',
  )
  // A picture of half the code would mostly be a complaint.
  const ownMode = specialKind && !isStreaming ? 'special' : 'source'
  const viewMode = chosenMode === 'special' ? ownMode : (chosenMode ?? ownMode)

  /** What the reader sees is what is copied, saved as a file and run. */
  const shown = viewMode === 'edit' ? (draft ?? code) : code
  /** The code as it was when it was last run, and how often it has been. */
  const [started, setStarted] = useState<{ code: string; run: number }>()
  const block = useRef<HTMLElement>(null)
  const requestReadingControl = useRequestScrollReadingControl(block)
  const run = () => {
    requestReadingControl() // What it prints is read from its beginning, below the code.
    setStarted((before) => ({ code: shown, run: (before?.run ?? 0) + 1 }))
  }

  const preview = useRef<PreviewHandle>(null)
  const leaveEditing = () => {
    keepDraft(undefined)
    setChosenMode(undefined)
  }
  const save = async (newContent = code) => {
    const change = { msgBlockId: text!.blockId, codeBlockId: id!, newContent }
    if (newContent === code || (await actions!.saveCodeBlock!(change))) leaveEditing()
  }

  // The tools of a short block cost more than the block, and a conversation may open with dozens of them.
  const hasTools = useHasBeenIdle()
  const height = fontSize * 1.5 * (code.split('\n', 100).length + 1)
  return (
    <figure
      ref={block}
      // Not the names of all its buttons.
      aria-label={fileName ?? language}
      className="code-block"
      data-ui="chat.code-block"
      data-code-block-id={id}
      style={frameStyle}
    >
      <figcaption className="code-bar">
        <span className="flex-1 truncate">{fileName ?? language}</span>
        {hasTools && (
          <CodeTools
            code={shown}
            language={language}
            fileName={fileName}
            isStreaming={isStreaming}
            canEdit={canEdit}
            hasSpecialView={specialKind !== undefined}
            viewMode={viewMode}
            onViewModeChange={setChosenMode}
            isWrapped={isWrapped}
            onWrap={setWrapChoice}
            isFolded={isFolded}
            onFold={height > FOLDED_HEIGHT ? setIsFolded : undefined}
            preview={preview}
            onSave={() => void save(draft)}
            onRun={canRun(language) ? run : undefined}
          />
        )}
      </figcaption>
      <Views isSplit={viewMode === 'split'}>
        {specialKind && (viewMode === 'special' || viewMode === 'split') && (
          <SpecialView kind={specialKind} ref={preview} enableToolbar>
            {code}
          </SpecialView>
        )}
        {viewMode === 'edit' && (
          <SourceEditor
            code={shown}
            isBegun={draft !== undefined}
            language={language}
            fontSize={fontSize - 1}
            isWrapped={isWrapped}
            onChange={keepDraft}
            onSave={(newContent) => void save(newContent)}
            onEscape={async () => (draft === undefined || (await askToDrop())) && leaveEditing()}
          />
        )}
        {(viewMode === 'source' || viewMode === 'split') && (
          <SourceView
            code={code}
            language={language}
            fontSize={fontSize - 1}
            isWrapped={isWrapped}
            isFolded={isFolded && !isStreaming}
          />
        )}
      </Views>
      {started && <CodeRun {...started} />}
    </figure>
  )
}

const Views = ({ isSplit, children }: { isSplit: boolean; children: ReactNode }) =>
  isSplit ? <div className="grid grid-cols-2 [&>*]:min-w-0">{children}</div> : children

interface SourceProps {
  code: string
  language: string
  fontSize: number
  isWrapped: boolean
}

function SourceView({ code, language, fontSize, isWrapped, isFolded }: SourceProps & { isFolded: boolean }) {
  const [hasLineNumbers] = usePreference('chat.code.line_numbers')
  const options = useMemo(() => ({ lineNumbers: hasLineNumbers }), [hasLineNumbers])
  return (
    <CodeViewer
      // It counts what it has drawn by the one way or the other.
      key={String(isFolded)}
      value={code}
      language={language}
      fontSize={fontSize}
      expanded={!isFolded}
      maxHeight={isFolded ? FOLDED_HEIGHT : undefined}
      wrapped={isWrapped}
      options={options}
    />
  )
}

interface SourceEditorProps extends SourceProps {
  /** It was there before, and comes back by itself. */
  isBegun: boolean
  onChange: (code: string) => void
  onSave: (code: string) => void
  onEscape: () => void
}

const EDITOR_OPTIONS = { keymap: true, lineNumbers: true }

function SourceEditor({
  code,
  isBegun,
  language,
  fontSize,
  isWrapped,
  onChange,
  onSave,
  onEscape,
}: SourceEditorProps) {
  const [start] = useState({ value: code, autoFocus: !isBegun })
  return (
    <div
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || event.defaultPrevented) return
        event.stopPropagation()
        onEscape()
      }}
    >
      <CodeEditor
        {...start}
        language={language}
        fontSize={fontSize}
        expanded
        wrapped={isWrapped}
        options={EDITOR_OPTIONS}
        onChange={onChange}
        onSave={onSave}
      />
    </div>
  )
}
