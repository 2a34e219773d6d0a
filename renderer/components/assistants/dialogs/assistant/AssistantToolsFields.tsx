import type { McpMode } from '@shared/data/assistant'
import { useTranslation } from 'react-i18next'

import { SegmentedControl } from '../../../kit'
import { SettingGroup, SettingRow } from '../../../settings'
import { McpServerCatalogGrid } from '../fields/McpServerCatalogGrid'
import type { AssistantFieldsProps } from './AssistantEditDialog'

const MODES: readonly McpMode[] = ['disabled', 'auto', 'manual']

export function AssistantToolsFields({ values: { settings, mcpServerIds }, change }: AssistantFieldsProps) {
  const { t } = useTranslation()
  const label = t('library.config.basic.mcp_mode')
  return (
    <SettingGroup data-ui="resource-catalog.assistant-tools-fields">
      <SettingRow label={label}>
        <SegmentedControl
          size="sm"
          aria-label={label}
          value={settings.mcpMode}
          options={MODES.map((value) => ({ value, label: t(`library.config.basic.mcp_modes.${value}`) }))}
          onValueChange={(mcpMode) => change({ settings: { ...settings, mcpMode } })}
        />
      </SettingRow>
      {settings.mcpMode === 'manual' && (
        <McpServerCatalogGrid enabledIds={mcpServerIds} onChange={(next) => change({ mcpServerIds: next })} />
      )}
    </SettingGroup>
  )
}
