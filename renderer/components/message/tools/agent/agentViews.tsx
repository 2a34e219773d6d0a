import { isRecord } from '@shared/utils/isRecord'
import { useTranslation } from 'react-i18next'

import { createDurationFormatter } from '@renderer/components/kit'
import { formatCount } from '@renderer/i18n/formats'

import { PlainOutput } from '../pieces/PlainOutput'
import { Section, Sections } from '../pieces/Section'
import { SkeletonValue } from '../pieces/streaming'
import { toArgs, ToolArgsTable } from '../pieces/ToolArgsTable'
import { Truncated } from '../pieces/Truncated'
import { TerminalOutput } from '../terminal/TerminalOutput'
import { countLines, isBackgroundAgentOutput, parseBashOutput, parseOutput, toText } from '../toolOutputs'
import { getNumber, getText } from './fields'
import type { ToolView, ToolViewInput } from './renderTool'
import { StaticMarkdown } from './taskViews'
import { Count } from './units'

export const BashTool: ToolView = (call) => ({ children: <Bash {...call} /> })

function Bash({ input, output }: ToolViewInput) {
  const { t } = useTranslation()
  const command = getText(input, 'command')
  return (
    <Sections data-ui="chat.bash-tool">
      {command && (
        <Section title={t('message.tools.sections.command')}>
          <TerminalOutput content={command} commandMode maxHeight="10rem" />
        </Section>
      )}
      <Terminal output={output} />
    </Sections>
  )
}

function Terminal({ output }: { output: unknown }) {
  const { t } = useTranslation()
  if (!toText(output)) return <SkeletonValue value="" width="100%" />
  return (
    <Section title={t('message.tools.sections.output')}>
      <Truncated output={output}>{(text) => <TerminalOutput content={text} />}</Truncated>
    </Section>
  )
}

/** What a command in the background has written so far. */
export const BashOutputTool: ToolView = ({ output }) => {
  const text = toText(output)
  const parsed = parseBashOutput(text)
  const written = parsed && [parsed.stdout, parsed.stderr, parsed.tool_use_error].filter(Boolean).join('\n')
  return { children: <Terminal output={parsed ? written : text} /> }
}

export const SearchTool: ToolView = ({ input, output, hasError }) => ({
  stats: output !== undefined && !hasError && <Count unit="result" count={countLines(output)} />,
  children: <Search input={input} output={output} />,
})

function Search({ input, output }: ToolViewInput) {
  const { t } = useTranslation()
  return (
    <Sections data-ui="chat.search-tool">
      {typeof input === 'string' && input && (
        <Section title={`${t('message.tools.sections.searchQuery')}:`}>{input}</Section>
      )}
      {toText(output) && (
        <Section title={`${t('message.tools.sections.searchResults')}:`}>
          <PlainOutput output={output} />
        </Section>
      )}
    </Sections>
  )
}

export const WebSearchTool: ToolView = ({ output, hasError }) => ({
  stats: output !== undefined && !hasError && <Count unit="result" count={countLines(output)} />,
  children: <PlainOutput output={output} />,
})

export const WebFetchTool: ToolView = ({ output }) => ({ children: <PlainOutput output={output} /> })

export const SkillTool: ToolView = ({ input, output }) => ({
  params: <SkeletonValue value={getText(input, 'skill')} width="150px" />,
  children: <Skill input={input} output={output} />,
})

function Skill({ input, output }: ToolViewInput) {
  const { t } = useTranslation()
  const args = getText(input, 'args')
  const box =
    'overflow-y-auto rounded-lg bg-muted px-3 py-2 font-mono text-xs wrap-anywhere whitespace-pre-wrap select-text'
  return (
    <Sections data-ui="chat.skill-tool">
      {args && (
        <Section title={t('message.tools.sections.args')}>
          <div className={`max-h-40 ${box}`}>{args}</div>
        </Section>
      )}
      {toText(output) ? (
        <Section title={t('message.tools.sections.output')}>
          <Truncated output={output}>{(text) => <div className={`max-h-60 ${box}`}>{text}</div>}</Truncated>
        </Section>
      ) : (
        <SkeletonValue value="" width="100%" />
      )}
    </Sections>
  )
}

export const ExitPlanModeTool: ToolView = ({ input, output }) => {
  const plan = getText(input, 'plan') ?? ''
  const text = `${plan}\n\n${getText(output, 'plan') ?? toTextOfPlan(output)}`
  return {
    stats: <Count unit="plan" count={plan.split('\n\n').length} />,
    children: (
      <div data-ui="chat.exit-plan-mode-tool">
        <Truncated output={text}>{(shown) => <StaticMarkdown text={shown} />}</Truncated>
      </div>
    ),
  }
}

const toTextOfPlan = (output: unknown) =>
  typeof output === 'string' || (isRecord(output) && output['isError']) ? toText(output) : ''

export const ToolSearchTool: ToolView = ({ input, output }) => {
  const { matches, message } = parseOutput(output)
  const found = matches.length > 0 ? { matches: matches.join(', ') } : message && { value: message }
  return {
    stats: matches.length > 0 && <Count unit="result" count={matches.length} />,
    children: <InputAndOutput input={toArgs(input)} output={found || undefined} data-ui="chat.tool-search" />,
  }
}

/** Tools without a view of their own. */
export const OtherTool: ToolView = ({ input, output }) => {
  const text = toText(output)
  return { children: <InputAndOutput input={toArgs(input)} output={text ? { value: text } : undefined} /> }
}

interface InputAndOutputProps {
  input: object | undefined
  output: object | undefined
  'data-ui'?: string
}

function InputAndOutput({ input, output, ...rest }: InputAndOutputProps) {
  const { t } = useTranslation()
  return (
    <Sections {...rest}>
      <ToolArgsTable args={input} title={t('message.tools.sections.input')} />
      <ToolArgsTable args={output} title={t('message.tools.sections.output')} />
    </Sections>
  )
}

/** Its work is shown elsewhere; here it is one line. */
export const AgentTool: ToolView = ({ input, output }) => ({
  params: <SkeletonValue value={getText(input, 'description')} width="150px" />,
  stats: output !== undefined && <AgentStats output={output} />,
})

function AgentStats({ output }: { output: unknown }) {
  const { t, i18n } = useTranslation()
  if (isBackgroundAgentOutput(output)) return t('message.tools.agent_background')
  if (getText(output, 'status') !== 'completed') return null
  const tokens = getNumber(output, 'totalTokens')
  const toolCalls = getNumber(output, 'totalToolUseCount')
  const duration = getNumber(output, 'totalDurationMs')
  const facts = [
    tokens !== undefined && formatCount(tokens),
    toolCalls !== undefined && t('message.tools.units.item', { count: toolCalls }),
    duration !== undefined && createDurationFormatter(i18n.language)(duration),
  ]
  return facts.filter(Boolean).join(' · ')
}

/** A plan of several agents: its facts in lines. */
export const WorkflowTool: ToolView = ({ input, output }) => ({
  params: <SkeletonValue value={getText(input, 'name') ?? getText(input, 'workflowName')} width="150px" />,
  children: (
    <Sections>
      <dl className="flex flex-col gap-1">
        {Object.entries(isRecord(input) ? input : {}).map(([label, value]) => (
          <WorkflowDetail key={label} label={label} value={toText(value)} />
        ))}
      </dl>
      {toText(output) && <PlainOutput output={output} />}
    </Sections>
  ),
})

const WorkflowDetail = ({ label, value }: { label: string; value: string }) =>
  value && (
    <div data-ui="chat.workflow-detail" className="grid grid-cols-[8rem_minmax(0,1fr)] gap-3 text-xs">
      <dt className="truncate text-muted-foreground">{label}</dt>
      <dd className="truncate font-mono select-text" title={value}>
        {value}
      </dd>
    </div>
  )
