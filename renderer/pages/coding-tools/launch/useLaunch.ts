import {
  type CodeCli,
  type CodeToolState,
  isApiGatewayProviderId,
  TerminalApp,
} from '@shared/data/preference'
import type { Provider } from '@shared/data/provider'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import type { ApiGatewayProvider } from '../providers/useApiGatewayProvider'
import type { useToolStates } from '../tools/toolState'
import { useAvailableTerminals } from './useAvailableTerminals'

interface LaunchOptions {
  cliTool: CodeCli
  toolState: CodeToolState
  states: ReturnType<typeof useToolStates>
  current: Provider | undefined
  gateway: ApiGatewayProvider
}

/** Starts a tool in a terminal. Folder and terminal are remembered with it. */
export function useLaunch({ cliTool, toolState, states, current, gateway }: LaunchOptions) {
  const { t } = useTranslation()
  const terminals = useAvailableTerminals()
  /** The one that is asked about. Others may still be installed meanwhile. */
  const [asked, setAsked] = useState<CodeCli>()
  const [launching, setLaunching] = useState<readonly CodeCli[]>([])
  const { folder: directory, terminal } = toolState
  const selectedTerminal = terminals.some(({ id }) => id === terminal) ? terminal : terminals[0]?.id

  const keep = (choice: Pick<CodeToolState, 'folder' | 'terminal'>) =>
    states.update(cliTool, (state) => ({ ...state, ...choice })).catch(tellFailure)

  const selectFolder = async () => {
    const folder = await window.api.select({
      title: t('code.select_folder'),
      properties: ['openDirectory', 'createDirectory'],
    })
    if (folder) await keep({ folder })
  }

  const run = async (): Promise<void> => {
    if (!directory) return
    setLaunching((now) => [...now, cliTool])
    try {
      // Its models are behind it.
      if (current && isApiGatewayProviderId(current.id)) await gateway.ensureReady()
      const launched = await ipcApi.request('code_cli.run', {
        cliTool,
        directory,
        ...(selectedTerminal && { terminal: selectedTerminal }),
      })
      if (!launched.success) throw new Error(launched.message)
      setAsked((now) => (now === cliTool ? undefined : now))
    } catch (error) {
      tellFailure(error, 'code.launch.failed', 'Failed to launch:')
    } finally {
      setLaunching((now) => now.filter((tool) => tool !== cliTool))
    }
  }

  return {
    open: () => setAsked(cliTool),
    dialogProps: {
      open: asked === cliTool,
      onClose: () => setAsked(undefined),
      directory,
      terminals,
      selectedTerminal,
      onSelectFolder: () => void selectFolder(),
      onSelectTerminal: (id: TerminalApp) => void keep({ terminal: id }),
      onLaunch: () => void run(),
      launching: launching.includes(cliTool),
    },
  }
}
