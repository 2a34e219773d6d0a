import { CODE_CLI_TOOL_PRESET_MAP } from '@shared/data/codingTool'
import type { CodeCli } from '@shared/data/preference'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

const logger = loggerService.withContext('useBinaryActions')

type Busy = ReadonlySet<CodeCli>

/** Installs and removes coding tools. That an installation failed stands with the tool. */
export function useBinaryActions() {
  const { t } = useTranslation()
  const [installingTools, setInstallingTools] = useState<Busy>(new Set())
  const [upgradingTools, setUpgradingTools] = useState<Busy>(new Set())

  const run = async (cliTool: CodeCli, targetVersion: string | undefined, isUpgrade: boolean) => {
    const setBusy = isUpgrade ? setUpgradingTools : setInstallingTools
    setBusy((busy) => new Set(busy).add(cliTool))
    try {
      const name = CODE_CLI_TOOL_PRESET_MAP[cliTool].executable
      await ipcApi.request('binary.install_tool', { name, ...(targetVersion && { targetVersion }) })
      toast.success(t(isUpgrade ? 'code.upgrade_success' : 'code.install_success'))
    } catch (error) {
      logger.error(isUpgrade ? 'Failed to upgrade:' : 'Failed to install:', error)
    } finally {
      setBusy((busy) => new Set([...busy].filter((id) => id !== cliTool)))
    }
  }
  return {
    installingTools,
    upgradingTools,
    install: (cliTool: CodeCli, targetVersion?: string) => run(cliTool, targetVersion, false),
    upgrade: (cliTool: CodeCli, latest?: string) => run(cliTool, latest, true),
    /** True when it is gone. */
    async remove(cliTool: CodeCli): Promise<boolean> {
      try {
        const { executable: name } = CODE_CLI_TOOL_PRESET_MAP[cliTool]
        const removal = await ipcApi.request('binary.remove_tool', { name })
        if (removal.status === 'cleanup_blocked') {
          toast.error(removal.message || t('settings.dependencies.uninstallFailed'))
          return false
        }
        toast.success(t('settings.dependencies.uninstallSuccess'))
        return true
      } catch (error) {
        tellFailure(error, 'settings.dependencies.uninstallFailed', 'Failed to remove:')
        return false
      }
    },
  }
}
