import { isRecord } from '@shared/utils/isRecord'
import { WrenchIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, CopyButton } from '@renderer/components/kit'

import { CodeViewer } from '../../code/CodeViewer'
import { getRecords, getText } from '../agent/fields'
import { isErrorResult, isMcpToolResult } from '../outputMetadata'
import { Section, Sections } from '../pieces/Section'
import { ToolArgsTable } from '../pieces/ToolArgsTable'
import { ABOVE_TRIGGER, ToolDisclosure } from '../pieces/ToolDisclosure'
import { ToolHeaderLine } from '../pieces/ToolHeader'
import { ToolStatusIndicator } from '../pieces/ToolStatusIndicator'
import { Truncated } from '../pieces/Truncated'
import { toText } from '../toolOutputs'
import { isActiveStatus, type ToolResponse } from '../toolResponse'

interface MetaToolProps {
  toolResponse: ToolResponse
}

/** A call by which a model finds, reads about or uses the tools that its request had no room for. */
export function MessageMetaTool({ toolResponse }: MetaToolProps) {
  const { t } = useTranslation()
  const { tool, status, response, arguments: args, toolCallId } = toolResponse
  const isRunning = isActiveStatus(status)
  const hasError = isErrorResult(response)
  const Body = BODIES[tool.name]
  return (
    <ToolDisclosure
      id={`tool:${toolCallId}`}
      label={<ToolHeaderLine icon={<WrenchIcon size={15} aria-hidden />} label={getTitle(tool.name, args)} />}
      trailing={
        <span className="flex items-center gap-2">
          {(status !== 'done' || hasError) && (
            <ToolStatusIndicator
              status={status}
              hasError={hasError}
              errorText={hasError ? toText(response) : ''}
            />
          )}
          {!isRunning && (
            <CopyButton
              textToCopy={JSON.stringify({ args, response }, null, 2)}
              tooltip={t('common.copy')}
              successFeedback="icon"
              className={cn(ABOVE_TRIGGER, 'opacity-0 group-hover:opacity-100 focus-visible:opacity-100')}
            />
          )}
        </span>
      }
      isOpenAtFirst={isRunning}
      isStreaming={isRunning}
    >
      {Body && <Body toolResponse={toolResponse} />}
    </ToolDisclosure>
  )
}

function getTitle(toolName: string, args: unknown): string {
  const name = getText(args, 'name') ?? '?'
  const query = getText(args, 'query')
  const namespace = getText(args, 'namespace')
  const facts: Record<string, (string | undefined)[]> = {
    tool_search: [query && `"${query}"`, namespace && `ns=${namespace}`],
    tool_inspect: [name],
    tool_invoke: [name],
  }
  return [toolName, ...(facts[toolName] ?? [])].filter(Boolean).join(' · ')
}

const BODIES: Readonly<Record<string, (props: MetaToolProps) => ReactNode>> = {
  tool_search: ToolSearchBody,
  tool_inspect: ({ toolResponse: { arguments: args, response } }) => (
    <Sections>
      <Arguments args={args} />
      {typeof response === 'string' && <Code title="JSDoc" text={response} language="javascript" />}
      <Failure response={response} />
    </Sections>
  ),
  tool_invoke: ToolInvokeBody,
  tool_exec: ToolExecBody,
}

function ToolSearchBody({ toolResponse: { arguments: args, response, status } }: MetaToolProps) {
  const { t } = useTranslation()
  const groups = getRecords(response, 'matchedNamespaces')
  return (
    <Sections>
      <Arguments args={args} />
      {status === 'done' && groups.length === 0 && (
        <p className="text-xs">{t('message.tools.sections.nothing')}</p>
      )}
      {groups.map((group, index) => {
        const tools = getRecords(group, 'tools')
        return (
          <Section
            key={index}
            title={
              <>
                <code>{getText(group, 'namespace')}</code> ({tools.length})
              </>
            }
          >
            <ul className="flex flex-wrap gap-1.5">
              {tools.map((tool, position) => (
                <li key={position} className="rounded-md bg-muted px-1.5 font-mono text-xs leading-5">
                  {getText(tool, 'name')}
                </li>
              ))}
            </ul>
          </Section>
        )
      })}
      <Failure response={response} />
    </Sections>
  )
}

function ToolInvokeBody({ toolResponse: { arguments: args, response } }: MetaToolProps) {
  const { t } = useTranslation()
  if (getText(args, 'name') === undefined) {
    return <p className="text-xs">{t('message.tools.sections.unnamed')}</p>
  }
  return (
    <Sections>
      <Arguments args={isRecord(args) ? args['params'] : undefined} />
      {response !== undefined && response !== null && (
        <Code title={t('message.tools.sections.response')} text={toText(response)} />
      )}
    </Sections>
  )
}

function ToolExecBody({ toolResponse: { arguments: args, response } }: MetaToolProps) {
  const { t } = useTranslation()
  const code = getText(args, 'code')
  const { logs, error, result } = isRecord(response) ? response : {}
  return (
    <Sections>
      {code && <Code title={t('message.tools.sections.code')} text={code} language="javascript" />}
      {Array.isArray(logs) && logs.length > 0 && (
        <Code
          title={t('message.tools.sections.logs', { count: logs.length })}
          text={logs.map(toText).join('\n')}
        />
      )}
      {typeof error === 'string' && error && (
        <Section title={t('message.tools.sections.error')}>
          <p className="font-mono text-xs wrap-anywhere whitespace-pre-wrap text-destructive select-text">
            {error}
          </p>
        </Section>
      )}
      {!isErrorResult(response) && result !== undefined && (
        <Code title={t('message.tools.sections.result')} text={toText(result) || 'null'} />
      )}
      <Failure response={response} />
    </Sections>
  )
}

function Arguments({ args }: { args: unknown }) {
  const { t } = useTranslation()
  return (
    <ToolArgsTable args={isRecord(args) ? args : undefined} title={t('message.tools.sections.arguments')} />
  )
}

/** Of a call that ended before it had an answer. */
const Failure = ({ response }: { response: unknown }) =>
  isMcpToolResult(response) && response.isError ? (
    <p className="text-xs wrap-anywhere whitespace-pre-wrap text-destructive select-text">
      {toText(response)}
    </p>
  ) : null

const Code = ({ title, text, language = 'text' }: { title: string; text: string; language?: string }) => (
  <Section title={title}>
    <div className="rounded-lg bg-muted py-2">
      <Truncated output={text}>
        {(shown) => <CodeViewer value={shown} language={language} maxHeight={240} wrapped />}
      </Truncated>
    </div>
  </Section>
)
