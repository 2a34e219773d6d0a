import { lazy, Suspense } from 'react'

import { getLanguageByFilePath } from '@renderer/components/kit'

import { CodeViewer } from '../../code/CodeViewer'
import { isErrorResult } from '../outputMetadata'
import { ClickableFilePath, FilePathName } from '../pieces/ClickableFilePath'
import { PlainOutput } from '../pieces/PlainOutput'
import { SkeletonValue } from '../pieces/streaming'
import { Truncated } from '../pieces/Truncated'
import { TerminalContainer } from '../terminal/TerminalOutput'
import { countLines, normalizeOutputString, stripLineNumbers, toText } from '../toolOutputs'
import { getRecords, getText } from './fields'
import type { ToolView } from './renderTool'
import { Count, FileSize } from './units'

/** Loaded when the first change is looked at. */
const AgentFileDiffRenderer = lazy(() => import('../diff/AgentFileDiffRenderer'))

export const ReadTool: ToolView = ({ input, output, hasError }) => {
  const path = getText(input, 'file_path')
  const text = stripLineNumbers(normalizeOutputString(output) ?? toText(output))
  return {
    params: <SkeletonValue value={path && <FilePathName path={path} />} width="120px" />,
    stats: output !== undefined && !hasError && (
      <>
        <Count unit="line" count={countLines(text)} />, <FileSize text={text} />
      </>
    ),
    children: (
      <Truncated output={text.replace(/\n$/, '')}>{(shown) => <Code path={path} text={shown} />}</Truncated>
    ),
  }
}

export const WriteTool: ToolView = ({ input, output, hasError }) => {
  const path = getText(input, 'file_path')
  const isWritten = output !== undefined && !hasError
  return {
    params: (
      <SkeletonValue value={path && <FilePathName path={path} interactive={isWritten} />} width="200px" />
    ),
    children: (
      <>
        <Code path={path} text={(getText(input, 'content') ?? '').replace(/\n$/, '')} />
        {hasError && <PlainOutput output={output} />}
      </>
    ),
  }
}

const Code = ({ path = '', text }: { path?: string; text: string }) =>
  text ? (
    <div data-ui="chat.read-tool" className="rounded-lg border bg-card py-2">
      <CodeViewer
        value={text}
        language={getLanguageByFilePath(path)}
        maxHeight={240}
        options={LINE_NUMBERS}
      />
    </div>
  ) : (
    <SkeletonValue value="" width="100%" />
  )

const LINE_NUMBERS = { lineNumbers: true }

export const EditTool: ToolView = ({ input, output }) => ({
  params: <EditedFile input={input} field="file_path" />,
  children: <FileChanges input={input} edits={[input]} output={output} />,
})

export const MultiEditTool: ToolView = ({ input, output, hasError }) => ({
  params: <EditedFile input={input} field="file_path" />,
  children: (
    <FileChanges input={input} edits={getRecords(input, 'edits')} output={hasError ? output : undefined} />
  ),
})

export const EditedFile = ({ input, field }: { input: unknown; field: string }) => {
  const path = getText(input, field)
  return path ? <FilePathName path={path} /> : null
}

interface FileChangesProps {
  input: unknown
  edits: readonly unknown[]
  output?: unknown
}

const FileChanges = ({ input, edits, output }: FileChangesProps) => (
  <div data-ui="chat.agent-file-diff-view">
    <Suspense>
      <AgentFileDiffRenderer
        filePath={getText(input, 'file_path')}
        hunks={edits.map((edit) => ({
          oldString: getText(edit, 'old_string'),
          newString: getText(edit, 'new_string'),
        }))}
      />
    </Suspense>
    {(typeof output === 'string' || isErrorResult(output)) && <PlainOutput output={output} />}
  </div>
)

export const GlobTool: ToolView = ({ output, hasError }) => ({
  stats: output !== undefined && !hasError && <Count unit="file" count={countLines(output)} />,
  children: <PathLines output={output} pattern={/^(\/.*)()$/} />,
})

/** A path, and what was found there. */
const FILE_PATH_RE = /^((?:[A-Za-z]:)?[^:\n]*(?:[/\\][^:\n]*|\.\w+))(:.*)?$/

export const GrepTool: ToolView = ({ output, hasError }) => ({
  stats: output !== undefined && !hasError && <Count unit="line" count={countLines(output)} />,
  children: <PathLines output={output} pattern={FILE_PATH_RE} />,
})

const PathLines = ({ output, pattern }: { output: unknown; pattern: RegExp }) => (
  <Truncated output={output}>
    {(text) => (
      <TerminalContainer>
        {text.split('\n').map((line, index) => {
          const [, path, rest = ''] = pattern.exec(line) ?? []
          return (
            <div key={index}>
              {path ? <ClickableFilePath path={path} /> : line}
              {path && rest}
            </div>
          )
        })}
      </TerminalContainer>
    )}
  </Truncated>
)
