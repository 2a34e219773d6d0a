import type { CodeCli } from '@shared/data/preference'
import { LoaderIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { cn, PageHeader, Scrollbar } from '@renderer/components/kit'

import { CLI_TOOL_NAMES } from '../toolNames'
import { CliIcon } from './CliIcon'
import type { CliStatus, CliStatuses } from './useCliVersionStatuses'

interface CodeCliSidebarProps {
  tools: readonly CodeCli[]
  selectedCliTool: CodeCli
  onSelectTool: (cliTool: CodeCli) => void
  statuses: CliStatuses
  installingTools: ReadonlySet<CodeCli>
  upgradingTools: ReadonlySet<CodeCli>
  /** One line a tool: what it works with now. */
  providerSummaries: Readonly<Partial<Record<CodeCli, string>>>
}

export function CodeCliSidebar({
  tools,
  selectedCliTool,
  onSelectTool,
  statuses,
  installingTools,
  upgradingTools,
  providerSummaries,
}: CodeCliSidebarProps) {
  const { t } = useTranslation()
  return (
    <nav
      data-ui="code.navigation"
      aria-label={t('title.code')}
      className="flex w-60 max-w-[32vw] shrink-0 flex-col"
    >
      <PageHeader title={t('title.code')} className="h-(--navbar-height) gap-0 pr-2.5 pl-4.5" />
      <Scrollbar className="min-h-0 flex-1 px-2.5 pb-2.5 [scrollbar-gutter:auto]">
        {tools.length === 0 && (
          <p className="py-6 text-center text-sm text-muted-foreground">{t('code.no_tools')}</p>
        )}
        {tools.map((id) => {
          const isSelected = id === selectedCliTool
          const summary = providerSummaries[id]
          return (
            <button
              key={id}
              type="button"
              aria-current={isSelected ? 'page' : undefined}
              className={cn(
                'flex min-h-13 w-full items-center gap-2.5 rounded-md px-2 py-1.5 text-left -outline-offset-2',
                isSelected ? 'bg-sidebar-accent' : 'hover:bg-sidebar-accent/60',
              )}
              onClick={() => onSelectTool(id)}
            >
              <CliIcon id={id} />
              <span className="min-w-0 flex-1">
                <span title={CLI_TOOL_NAMES[id]} className="block truncate text-sm">
                  {CLI_TOOL_NAMES[id]}
                </span>
                <span className="flex items-center gap-2 text-[11px] text-muted-foreground">
                  <SidebarStatusTag
                    status={statuses[id]}
                    isBusy={installingTools.has(id) || upgradingTools.has(id)}
                  />
                  {summary && (
                    <span title={summary} className="truncate font-mono">
                      {summary}
                    </span>
                  )}
                </span>
              </span>
            </button>
          )
        })}
      </Scrollbar>
    </nav>
  )
}

interface StatusTagProps {
  status: CliStatus | undefined
  isBusy: boolean
}

export function SidebarStatusTag({ status, isBusy }: StatusTagProps) {
  const { t } = useTranslation()
  const spinner = <LoaderIcon size={12} aria-hidden className="animate-spin motion-reduce:animate-none" />
  if (status?.operation?.status === 'removing') return spinner
  if (!isBusy && status?.installed) return null
  return (
    <span
      data-ui="code.sidebar-status-tag"
      // Until it is known it holds the place, so that the names stay where they are.
      className={cn('flex shrink-0 items-center gap-1', !isBusy && !status && 'invisible')}
    >
      {isBusy && spinner}
      {t(isBusy ? 'code.installing' : 'code.not_installed')}
    </span>
  )
}
