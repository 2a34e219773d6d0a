import { isUniqueModelId } from '@shared/data/model'
import {
  CLI_OWN_LOGIN_PROVIDER_ID,
  type CodeCli,
  type CodeToolState,
  isApiGatewayProviderId,
} from '@shared/data/preference'
import type { Provider } from '@shared/data/provider'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { tellFailure } from '@renderer/services/tellFailure'

import { hasOptions } from '../config/options'
import {
  buildConfigFiles,
  clearCliConfig,
  type GatewayWriteContext,
  resolveCliConfigApplyContext,
  writeCliConfigDraft,
  writeEditedFiles,
  writeOwnLoginCliConfigDraft,
} from '../config/writing'
import type { ConfigSubmission } from '../panel/useConfigDraftController'
import { EMPTY_PROVIDER_CONFIG, type useToolStates } from '../tools/toolState'
import type { ApiGatewayProvider } from './useApiGatewayProvider'
import type { ConfigMetadata } from './useConfigMetadata'

interface ControllerOptions {
  cliTool: CodeCli
  toolState: CodeToolState
  states: ReturnType<typeof useToolStates>
  gateway: ApiGatewayProvider
  gatewayModelsById: ConfigMetadata['gatewayModelsById']
  /** The files are ours again. */
  onWritten: () => void
}

interface OpenPanel {
  cliTool: CodeCli
  provider: Provider
  /** The provider is switched on as soon as it has a model. */
  isWaiting: boolean
}

/** What happens, and what the log says when it doesn't. */
type Switching = [work: () => Promise<void>, failure: string]

/** Switches the providers of a tool, and keeps what is chosen for them. */
export function useConfigPanelController({
  cliTool,
  toolState,
  states,
  gateway,
  gatewayModelsById,
  onWritten,
}: ControllerOptions) {
  const { t } = useTranslation()
  const [panel, setPanel] = useState<OpenPanel>()
  /** By tool. */
  const [switching, setSwitching] = useState<ReadonlyMap<CodeCli, string>>(new Map())

  const settingsOf = ({ id }: Provider) => toolState.providers[id] ?? EMPTY_PROVIDER_CONFIG
  const modelsFor = ({ id }: Provider) => (isApiGatewayProviderId(id) ? gatewayModelsById : undefined)

  const resolveGatewayWriteContext = async (provider: Provider): Promise<GatewayWriteContext | undefined> =>
    isApiGatewayProviderId(provider.id) ? { provider, apiKey: await gateway.ensureReady() } : undefined

  const finishSwitch = async (currentProviderId: string | null) => {
    await states.setCurrentProvider(cliTool, currentProviderId)
    onWritten()
  }

  const switchOn = async (provider: Provider): Promise<void> => {
    const settings = settingsOf(provider)
    const context = resolveCliConfigApplyContext(cliTool, provider.id, settings, modelsFor(provider))
    if (!context) {
      if (settings.modelId && !isUniqueModelId(settings.modelId)) {
        await states.upsertProviderConfig(cliTool, provider.id, { modelId: null })
        toast.error(t('code.launch.validation_error'))
      }
      setPanel({ cliTool, provider, isWaiting: true })
      return
    }
    const writeContext = await resolveGatewayWriteContext(provider)
    await writeCliConfigDraft({ cliTool, ...context, configBlob: settings.config, gateway: writeContext })
    await finishSwitch(provider.id)
    if (writeContext) toast.info(t('code.api_gateway.requires_running'))
  }

  const switchOff: Switching = [
    async () => {
      await clearCliConfig({ cliTool })
      await finishSwitch(null)
    },
    'Failed to clear CLI config on disable:',
  ]

  const planSwitch = (provider: Provider): Switching => {
    const isOn = provider.id === toolState.currentProviderId
    if (provider.id === CLI_OWN_LOGIN_PROVIDER_ID) {
      const work = async () => {
        if (isOn || !hasOptions(cliTool)) await clearCliConfig({ cliTool })
        else await writeOwnLoginCliConfigDraft({ cliTool, configBlob: settingsOf(provider).config })
        await finishSwitch(isOn ? null : provider.id)
      }
      return [work, 'Failed to apply CLI config on own-login toggle:']
    }
    if (!isOn) return [() => switchOn(provider), 'Failed to inject CLI config on enable:']
    return switchOff
  }

  const runSwitch = async (providerId: string, [work, failure]: Switching): Promise<void> => {
    if (switching.has(cliTool)) return
    setSwitching((now) => new Map(now).set(cliTool, providerId))
    try {
      await work()
    } catch (error) {
      tellFailure(error, 'code.apply_failed', failure)
    } finally {
      setSwitching((now) => new Map([...now].filter(([id]) => id !== cliTool)))
    }
  }

  /** The choice is kept once the files hold it; a failure is the panel's to tell. */
  const saveConfig = async (
    { provider, isWaiting }: OpenPanel,
    { modelId, config, edited, cliConfigOnly }: ConfigSubmission,
  ): Promise<void> => {
    const isCurrent = provider.id === toolState.currentProviderId
    if (isCurrent || isWaiting) {
      const context = resolveCliConfigApplyContext(
        cliTool,
        provider.id,
        { modelId, config },
        modelsFor(provider),
      )
      if (cliConfigOnly) {
        if (edited) await writeEditedFiles(cliTool, edited.files, edited.basedOn)
      } else if (context) {
        const writeContext = await resolveGatewayWriteContext(provider)
        const choice = { cliTool, ...context, configBlob: config, gateway: writeContext }
        if (edited)
          await writeEditedFiles(cliTool, await buildConfigFiles(choice, edited.files), edited.basedOn)
        else await writeCliConfigDraft(choice)
      }
    }
    await states.upsertProviderConfig(cliTool, provider.id, { modelId, config })
    if (isWaiting) await states.setCurrentProvider(cliTool, provider.id)
    if ((isCurrent || isWaiting) && !cliConfigOnly) onWritten()
  }

  const saveOwnLogin = async (config: ConfigSubmission['config']): Promise<void> => {
    if (toolState.currentProviderId === CLI_OWN_LOGIN_PROVIDER_ID)
      await writeOwnLoginCliConfigDraft({ cliTool, configBlob: config })
    await states.upsertProviderConfig(cliTool, CLI_OWN_LOGIN_PROVIDER_ID, { config })
  }

  return {
    /** Of another tool: it has been left. */
    panel: panel?.cliTool === cliTool ? panel : undefined,
    busyProviderId: switching.get(cliTool) ?? null,
    configure: (provider: Provider) => setPanel({ cliTool, provider, isWaiting: false }),
    closePanel: () => setPanel(undefined),
    toggleCurrent: (provider: Provider) => runSwitch(provider.id, planSwitch(provider)),
    /** For a provider that isn't listed any more. */
    switchOff: () => runSwitch(toolState.currentProviderId ?? '', switchOff),
    /** Once more, after others have changed the files. */
    reapply: (provider: Provider) =>
      runSwitch(provider.id, [() => switchOn(provider), 'Failed to apply CLI config again:']),
    saveConfig,
    saveOwnLogin,
  }
}
