import {
  type BinaryRemoval,
  isRuntimeDependency,
  PRESETS_BINARY_TOOLS,
  validateBinaryToolDefinition,
} from '@shared/data/binary'
import { CODE_CLI_TOOL_PRESETS } from '@shared/data/codingTool'
import type { BinaryToolDefinition } from '@shared/data/preference'
import { PlusIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  type BinaryInstallError,
  BinaryInstallErrorDialog,
  useBinarySnapshots,
} from '@renderer/components/binary'
import { Button, ConfirmDialog, toast } from '@renderer/components/kit'
import { SettingGroup, SettingsContentColumn } from '@renderer/components/settings'
import { usePreference } from '@renderer/hooks/usePreference'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

import { AddToolDialog } from './AddToolDialog'
import { DownloadSources } from './DownloadSources'
import { ToolRow } from './ToolRow'

const logger = loggerService.withContext('EnvironmentDependencies')

interface RemoveTarget {
  name: string
  /** Other tools may need it. */
  runtime: boolean
  custom: boolean
}

/** The helper programs that Vorelith installs and keeps for itself, and where they come from. */
export function EnvironmentDependencies() {
  const { t } = useTranslation()
  const [customTools] = usePreference('feature.binary.tools')
  const tools = [...PRESETS_BINARY_TOOLS, ...customTools]
  const { snapshots = {}, latestVersions = {}, reload } = useBinarySnapshots(tools.map(({ name }) => name))
  const [isAdding, setIsAdding] = useState(false)
  const [shownError, setShownError] = useState<BinaryInstallError | null>(null)
  const [target, setTarget] = useState<RemoveTarget>()
  /** A tool of the person's that can't be removed now; its entry can. */
  const [blocked, setBlocked] = useState<{ name: string; result: BinaryRemoval }>()

  const install = async (name: string, targetVersion?: string) => {
    try {
      await ipcApi.request('binary.install_tool', { name, ...(targetVersion && { targetVersion }) })
    } catch (error) {
      // It stands with the tool, too.
      logger.error('Failed to install tool', error)
    }
  }

  /** Throws after it has told why, so that what was typed stays. */
  const handleAddCustomTool = async (definition: BinaryToolDefinition) => {
    try {
      validateBinaryToolDefinition(definition)
    } catch (error) {
      toast.error(t('settings.dependencies.invalidTool'))
      throw error
    }
    const isTaken =
      tools.some(({ name }) => name === definition.name) ||
      CODE_CLI_TOOL_PRESETS.some(({ executable }) => executable === definition.name)
    if (isTaken) {
      toast.error(t('settings.dependencies.duplicateName'))
      throw new Error(`Duplicate tool name: ${definition.name}`)
    }
    try {
      await ipcApi.request('binary.add_custom_tool', definition)
    } catch (error) {
      logger.error('Failed to add custom tool', error)
      setShownError({ name: definition.name, message: formatErrorMessage(error), action: 'install' })
      throw error
    } finally {
      reload()
    }
  }

  const handleRemoveTool = async ({ name, custom }: RemoveTarget) => {
    try {
      const result = await ipcApi.request('binary.remove_tool', { name })
      if (result.status === 'cleanup_blocked') {
        if (custom) setBlocked({ name, result })
        else setShownError({ name, message: result.message || t('common.delete_failed'), action: 'remove' })
      }
    } catch (error) {
      tellFailure(error, 'settings.dependencies.uninstallFailed', 'Failed to remove tool')
    } finally {
      setTarget(undefined)
      reload()
    }
  }

  const forget = async (name: string) => {
    try {
      await ipcApi.request('binary.remove_tool', { name, definitionOnly: true })
    } catch (error) {
      tellFailure(error, 'settings.dependencies.uninstallFailed', 'Failed to remove tool')
    } finally {
      reload()
    }
  }

  const drawTool = ({ name, tool }: BinaryToolDefinition, custom: boolean) => (
    <ToolRow
      key={name}
      name={name}
      tool={custom ? tool : undefined}
      purpose={custom ? undefined : t(`settings.dependencies.purpose.${name}`)}
      snapshot={snapshots[name]}
      latest={latestVersions[name]}
      onInstall={(version) => void install(name, version)}
      onRemove={() => setTarget({ name, runtime: custom && isRuntimeDependency(tool), custom })}
      onShowError={(message, action) => setShownError({ name, message, action })}
    />
  )
  const blockedMessage = blocked?.result.status === 'cleanup_blocked' ? blocked.result.message : ''
  return (
    <SettingsContentColumn
      title={t('settings.menu.dependencies')}
      actions={
        <Button size="sm" variant="outline" onClick={() => setIsAdding(true)}>
          <PlusIcon aria-hidden />
          {t('settings.dependencies.add_custom')}
        </Button>
      }
    >
      <SettingGroup title={t('settings.dependencies.preset_tools')}>
        {PRESETS_BINARY_TOOLS.map((tool) => drawTool(tool, false))}
      </SettingGroup>
      {customTools.length > 0 && (
        <SettingGroup title={t('settings.dependencies.custom_tools')}>
          {customTools.map((tool) => drawTool(tool, true))}
        </SettingGroup>
      )}
      <DownloadSources />
      {isAdding && <AddToolDialog onAdd={handleAddCustomTool} onClose={() => setIsAdding(false)} />}
      <BinaryInstallErrorDialog error={shownError} onOpenChange={(isOpen) => isOpen || setShownError(null)} />
      <ConfirmDialog
        open={target !== undefined}
        onOpenChange={(isOpen) => isOpen || setTarget(undefined)}
        title={t('settings.dependencies.uninstallConfirmTitle')}
        description={t(
          target?.runtime
            ? 'settings.dependencies.uninstall_runtime'
            : 'settings.dependencies.uninstallConfirmMessage',
          { name: target?.name },
        )}
        destructive
        confirmText={t('settings.dependencies.remove')}
        onConfirm={() => target && handleRemoveTool(target)}
      />
      <ConfirmDialog
        open={blocked !== undefined}
        onOpenChange={(isOpen) => isOpen || setBlocked(undefined)}
        title={t('settings.dependencies.removeError')}
        description={`${blockedMessage} ${t('settings.dependencies.forget_help')}`}
        confirmText={t('settings.dependencies.forget')}
        onConfirm={() => blocked && forget(blocked.name)}
      />
    </SettingsContentColumn>
  )
}
