import { useTranslation } from 'react-i18next'

import { CodeViewer } from '../../code/CodeViewer'
import { Section, Sections } from '../pieces/Section'
import { toArgs, ToolArgsTable } from '../pieces/ToolArgsTable'
import { ToolDisclosure } from '../pieces/ToolDisclosure'
import { McpToolHeader, ToolHeader } from '../pieces/ToolHeader'
import { ToolStatusIndicator } from '../pieces/ToolStatusIndicator'
import { Truncated } from '../pieces/Truncated'
import { toText } from '../toolOutputs'
import { hasFailed, isActiveStatus, type McpToolDescriptor, type ToolResponse } from '../toolResponse'
import { extractPreviewContent } from '../preview'
import { useCallProgress } from '../useCallProgress'
import { ToolApprovalButtons } from './ToolApprovalButtons'

/** A call of a tool that somebody else has made: what it was given, and what it answered. */
export function MessageMcpTool({ toolResponse }: { toolResponse: ToolResponse }) {
  const { tool, status, response, toolCallId, arguments: args } = toolResponse
  const hasError = hasFailed(toolResponse)
  const progress = useCallProgress(toolCallId)
  return (
    <ToolDisclosure
      id={`tool:${toolCallId}`}
      label={
        tool.type === 'mcp' ? (
          <McpToolHeader tool={tool as McpToolDescriptor} args={args} />
        ) : (
          <ToolHeader toolName={tool.name} args={args} status={status} />
        )
      }
      trailing={
        (status !== 'done' || hasError) && (
          <ToolStatusIndicator
            status={status}
            hasError={hasError}
            progress={progress}
            errorText={toText(response)}
          />
        )
      }
      isStreaming={isActiveStatus(status)}
    >
      <McpToolBody toolResponse={toolResponse} />
    </ToolDisclosure>
  )
}

function McpToolBody({ toolResponse }: { toolResponse: ToolResponse }) {
  const { t } = useTranslation()
  const { status, response, arguments: args, toolCallId } = toolResponse
  const { text, images } = extractPreviewContent(response)
  const title = t('message.tools.sections.output')
  const given = toArgs(args)
  const isEmpty = !text && images.length === 0 && Object.keys(given ?? {}).length === 0
  return (
    <Sections data-ui="chat.message-mcp-tool">
      <ToolArgsTable
        args={given}
        title={t('message.tools.sections.input')}
        isStreaming={status === 'streaming'}
      />
      {text && (
        <Section title={title}>
          <div className="rounded-lg bg-muted py-2">
            <Truncated output={text}>
              {(shown) => (
                <CodeViewer
                  value={shown}
                  language={/^[[{]/.test(shown) ? 'json' : 'text'}
                  maxHeight={240}
                  wrapped
                />
              )}
            </Truncated>
          </div>
        </Section>
      )}
      {images.map((src, index) => (
        <img key={index} src={src} alt={title} className="max-w-[300px] rounded-lg" />
      ))}
      {isEmpty && <p className="text-xs">{t('message.tools.noData')}</p>}
      {status === 'waiting' && <ToolApprovalButtons toolCallId={toolCallId} />}
    </Sections>
  )
}
