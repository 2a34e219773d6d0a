import { isToolDisabled, type McpCatalogTool, type McpServerRecord } from '@shared/data/mcp'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { DataTable, type DataTableColumn, InfoTooltip, Switch, Tooltip } from '@renderer/components/kit'
import { useMcpServerMutations } from '@renderer/hooks/mcpServers'
import { labelled } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

import { hasDetails, ToolDetails } from './ToolDetails'

interface McpToolsSectionProps {
  server: McpServerRecord
  tools: readonly McpCatalogTool[]
}

/** What the server can do, and what of it the person allows. */
export function McpToolsSection({ server, tools }: McpToolsSectionProps) {
  const { t } = useTranslation()
  const { updateMcpServer } = useMcpServerMutations()
  const columns = useMemo((): DataTableColumn<McpCatalogTool>[] => {
    const { id, disabledTools = [], disabledAutoApproveTools = [] } = server
    const store = (patch: Parameters<typeof updateMcpServer>[1]) =>
      updateMcpServer(id, patch).catch(tellFailure)
    const toggled = (names: readonly string[], name: string, isListed: boolean) =>
      isListed ? [...names, name] : names.filter((other) => other !== name)
    return [
      {
        accessorKey: 'name',
        header: t('settings.mcp.tools.name'),
        enableSorting: false,
        meta: { className: 'max-w-0' },
        cell: ({ row: { original: tool } }) => (
          <span className="flex min-w-0 flex-col gap-0.5">
            <span className="flex min-w-0 items-center gap-1.5">
              <span className="truncate" title={tool.name}>
                {tool.name}
              </span>
              <InfoTooltip content={`ID: ${tool.id}`} ariaLabel={`ID: ${tool.id}`} />
            </span>
            {tool.description && (
              <span className="truncate text-xs text-muted-foreground">{tool.description}</span>
            )}
          </span>
        ),
      },
      {
        id: 'enabled',
        header: t('settings.mcp.tools.enabled'),
        meta: { width: 90, align: 'center' },
        cell: ({ row: { original: tool } }) => (
          <Switch
            size="xs"
            className="align-middle"
            aria-label={labelled(t('settings.mcp.tools.enabled'), tool.name)}
            checked={!isToolDisabled(server, tool)}
            onCheckedChange={(isOn) =>
              void store({ disabledTools: toggled(disabledTools, tool.name, !isOn) })
            }
          />
        ),
      },
      {
        id: 'approved',
        header: t('settings.mcp.tools.autoApprove.label'),
        meta: { width: 150, align: 'center' },
        cell: ({ row: { original: tool } }) => {
          const isOff = isToolDisabled(server, tool)
          const isApproved = !disabledAutoApproveTools.includes(tool.name)
          const state = isOff ? 'howToEnable' : isApproved ? 'enabled' : 'disabled'
          return (
            <Tooltip content={t(`settings.mcp.tools.autoApprove.tooltip.${state}`)}>
              <span className="inline-flex align-middle">
                <Switch
                  size="xs"
                  aria-label={labelled(t('settings.mcp.tools.autoApprove.label'), tool.name)}
                  checked={isApproved}
                  disabled={isOff}
                  onCheckedChange={(isOn) =>
                    void store({
                      disabledAutoApproveTools: toggled(disabledAutoApproveTools, tool.name, !isOn),
                    })
                  }
                />
              </span>
            </Tooltip>
          )
        },
      },
    ]
  }, [server, t, updateMcpServer])
  return (
    <DataTable
      columns={columns}
      data={tools}
      rowKey="name"
      emptyText={t('settings.mcp.noTools')}
      canExpandRow={hasDetails}
      renderExpandedRow={(tool) => <ToolDetails tool={tool} />}
    />
  )
}
