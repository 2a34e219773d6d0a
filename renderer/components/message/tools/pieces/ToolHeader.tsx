import { isRecord } from '@shared/utils/isRecord'
import { ShieldCheckIcon, WrenchIcon } from 'lucide-react'
import { createElement, type ReactNode, use, useId } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, NormalTooltip } from '@renderer/components/kit'
import { useMessageListState } from '@renderer/components/message-list'
import { useMcpServerTitle } from '@renderer/hooks/mcpServers'

import { withDirectionMarks } from '../../code/directionMarks'
import { truncateCommandPreview } from '../activity/commands'
import { getReadableToolActivity } from '../activity/toolActivity'
import { getToolIcon, getToolLabelKey } from '../activity/toolLooks'
import { isActiveStatus, type McpToolDescriptor, type ToolStatus } from '../toolResponse'
import { formatArgPreviewValue } from '../preview'
import { ToolStreamingContext } from './streaming'
import { ABOVE_TRIGGER, ToolTrigger } from './ToolDisclosure'

interface ToolHeaderProps {
  toolName: string
  args?: unknown
  status?: ToolStatus
  /** In place of what the tool does. */
  label?: ReactNode
  /** In place of what it does that with. */
  params?: ReactNode
  /** In a quieter voice. */
  stats?: ReactNode
}

/** A call on one line: "Viewed file  visitors-2025.csv". */
export function ToolHeader({ toolName, args, status, label, params, stats }: ToolHeaderProps) {
  const { t } = useTranslation()
  const isActive = use(ToolStreamingContext) || isActiveStatus(status)
  const activity = getReadableToolActivity(toolName, args, isActive, t)
  const labelKey = getToolLabelKey(toolName)
  const command = getCommand(toolName, args)
  return (
    <ToolHeaderLine
      icon={createElement(getToolIcon(toolName), ICON)}
      label={label ?? activity?.label ?? (labelKey ? t(labelKey) : toolName)}
      description={params ?? activity?.description ?? (activity ? undefined : getToolDescription(args))}
      stats={stats}
    >
      {command && (
        <span className="truncate font-mono text-xs">
          {withDirectionMarks(truncateCommandPreview(command))}
        </span>
      )}
    </ToolHeaderLine>
  )
}

const ICON = { size: 15, 'aria-hidden': true }

interface McpToolHeaderProps {
  tool: McpToolDescriptor
  args?: unknown
}

/** "files : readFile" */
export function McpToolHeader({ tool, args }: McpToolHeaderProps) {
  const { t } = useTranslation()
  const getTitle = useMcpServerTitle()
  const isAutoApproved = useMessageListState((state) => state.isToolAutoApproved?.(tool))
  return (
    <ToolHeaderLine
      icon={<WrenchIcon {...ICON} />}
      label={
        <>
          {getTitle(tool.serverName)} : {tool.name}
        </>
      }
      description={getToolDescription(args) ?? getArgsPreview(args)}
    >
      {isAutoApproved && (
        <NormalTooltip content={t('message.tools.autoApproveEnabled')}>
          <ShieldCheckIcon
            size={14}
            role="img"
            aria-label={t('message.tools.autoApproveEnabled')}
            className={cn(ABOVE_TRIGGER, 'shrink-0 text-primary')}
          />
        </NormalTooltip>
      )}
    </ToolHeaderLine>
  )
}

interface ToolHeaderLineProps {
  icon: ReactNode
  label: ReactNode
  description?: ReactNode
  stats?: ReactNode
  children?: ReactNode
}

export function ToolHeaderLine({ icon, label, description, stats, children }: ToolHeaderLineProps) {
  const detailsId = useId()
  return (
    <span className="flex min-w-0 items-center gap-2.5">
      <span className="shrink-0 text-icon">{icon}</span>
      <ToolTrigger detailsId={detailsId} className="max-w-full shrink-0 truncate text-foreground">
        {label}
      </ToolTrigger>
      <span id={detailsId} className="contents">
        {description && <span className="min-w-0 truncate">{description}</span>}
        {children}
      </span>
      {stats && (
        <span className="shrink-0 text-xs text-foreground-tertiary tabular-nums empty:hidden">{stats}</span>
      )}
    </span>
  )
}

const DESCRIBING = ['description', 'file_path', 'pattern', 'query', 'command', 'url']
/** For tools that nobody knows: the argument that says most. */
const PRIMARY_PARAM_KEYS = ['query', 'path', 'file_path', 'url', 'command', 'pattern', 'name', 'prompt', 'id']

export function getToolDescription(args: unknown): string | undefined {
  if (!isRecord(args)) return undefined
  const values = [...DESCRIBING, ...PRIMARY_PARAM_KEYS].map((key) => args[key])
  const text = values.find((value): value is string => typeof value === 'string' && value.trim() !== '')
  return text?.trim().replaceAll(/\s+/g, ' ').slice(0, 200)
}

const getArgsPreview = (args: unknown): string | undefined =>
  isRecord(args) && Object.keys(args).length > 0 ? formatArgPreviewValue(args) : undefined

function getCommand(toolName: string, args: unknown): string | undefined {
  if (!['Bash', 'BashOutput', 'PowerShell'].includes(toolName)) return undefined
  const command = isRecord(args) ? args['command'] : undefined
  return typeof command === 'string' && command.trim() ? command : undefined
}
