import { CODE_CLI_TOOL_PRESETS } from '@shared/data/codingTool'
import {
  CLI_OWN_LOGIN_PROVIDER_ID,
  CodeCli,
  GATEWAY_CAPABLE_CLI_TOOLS,
  isApiGatewayProviderId,
  LOGIN_CAPABLE_CLI_TOOLS,
} from '@shared/data/preference'
import { DEFAULT_API_FEATURES, DEFAULT_PROVIDER_SETTINGS, type Provider } from '@shared/data/provider'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { ConfirmDialog } from '@renderer/components/kit'
import { useProviders } from '@renderer/hooks/providers'
import { usePreference } from '@renderer/hooks/usePreference'
import { tellFailure } from '@renderer/services/tellFailure'
import { PageFrame } from '@renderer/shell/page/PageFrame'
import { useRoutePath, useTabNavigate } from '@renderer/shell/tabs/useRoute'

import { CodeCliContentPanel } from './CodeCliContentPanel'
import { buildConfigFiles, resolveCliConfigApplyContext } from './config/writing'
import { LaunchDialog } from './launch/LaunchDialog'
import { useLaunch } from './launch/useLaunch'
import { ConfigEditPanel } from './panel/ConfigEditPanel'
import { OwnLoginConfigPanel } from './panel/OwnLoginConfigPanel'
import { useApiGatewayProvider } from './providers/useApiGatewayProvider'
import { useConfigMetadata } from './providers/useConfigMetadata'
import { useConfigPanelController } from './providers/useConfigPanelController'
import { useConnectionMatch } from './providers/useConnectionMatch'
import { useCurrentCliConfigConnection } from './providers/useCurrentCliConfigConnection'
import { useSortedSupportedProviders } from './providers/useSortedSupportedProviders'
import { CLI_TOOL_NAMES } from './toolNames'
import { CodeCliSidebar } from './tools/CodeCliSidebar'
import { EMPTY_PROVIDER_CONFIG, useToolStates } from './tools/toolState'
import { useBinaryActions } from './tools/useBinaryActions'
import { useCliVersionStatuses } from './tools/useCliVersionStatuses'
import { useRemoveCliToolDialog } from './tools/useRemoveCliToolDialog'

const ROOT = '/app/code'
const TOOLS = CODE_CLI_TOOL_PRESETS.map(({ id }) => id)

/** The tool's own account, in the place of a provider. */
const OWN_LOGIN: Provider = {
  id: CLI_OWN_LOGIN_PROVIDER_ID,
  name: '',
  apiKeys: [],
  authType: 'api-key',
  serverTools: [],
  apiFeatures: DEFAULT_API_FEATURES,
  settings: DEFAULT_PROVIDER_SETTINGS,
  isEnabled: true,
}

/** The coding programs of others: installed, pointed at a model of the person's choice, and started. */
export function CodePage() {
  const { t } = useTranslation()
  const path = useRoutePath()
  const navigate = useTabNavigate()
  const cliTool = TOOLS.find((id) => path === `${ROOT}/${id}`) ?? TOOLS[0]!
  const toolName = CLI_TOOL_NAMES[cliTool]

  const states = useToolStates()
  const [openClawModelId] = usePreference('feature.openclaw.selected_model_id')
  const toolState = states.getState(cliTool)
  const statuses = useCliVersionStatuses(TOOLS)
  const binaries = useBinaryActions()
  const removal = useRemoveCliToolDialog({ toolName, remove: binaries.remove })
  const gateway = useApiGatewayProvider()
  const { providers, isLoading, error, refetch } = useProviders({ enabled: true })
  const metadata = useConfigMetadata(cliTool, providers, isLoading)
  const { gatewayModelsById, modelsById, resolveProviderMetaForTool } = metadata

  const prependedProviders = [
    ...(LOGIN_CAPABLE_CLI_TOOLS.includes(cliTool) ? [OWN_LOGIN] : []),
    ...(GATEWAY_CAPABLE_CLI_TOOLS.includes(cliTool) ? [gateway.provider] : []),
  ]
  const { supportedProviders, onReorder } = useSortedSupportedProviders({
    providers,
    currentToolState: toolState,
    selectedCliTool: cliTool,
    filterProviders: metadata.filterProviders,
    reorderProviders: (ids) => states.reorderProviders(cliTool, ids),
    onReorderError: tellFailure,
    prependedProviders,
  })

  const matches = useConnectionMatch(modelsById, gateway.apiKey)
  const current = supportedProviders.find(({ id }) => id === toolState.currentProviderId)
  const currentSettings = current && toolState.providers[current.id]
  const currentContext =
    current &&
    currentSettings &&
    resolveCliConfigApplyContext(
      cliTool,
      current.id,
      currentSettings,
      isApiGatewayProviderId(current.id) ? gatewayModelsById : undefined,
    )
  const [foreignConnection, setForeignConnection] = useCurrentCliConfigConnection({
    enabledProvider: current,
    selectedCliTool: cliTool,
    settingsKey: JSON.stringify(currentSettings ?? null),
    pinnedModelId: currentContext?.writePrimaryModel ? currentContext.modelId : null,
    matches,
  })

  const controller = useConfigPanelController({
    cliTool,
    toolState,
    states,
    gateway,
    gatewayModelsById,
    onWritten: () => setForeignConnection(null),
  })
  const { panel } = controller
  const launch = useLaunch({ cliTool, toolState, states, current, gateway })

  if (error && providers.length === 0)
    return (
      <PageFrame className="flex flex-col">
        <ReadFailure error={error} onRetry={refetch} />
      </PageFrame>
    )
  const hasProviders = prependedProviders.length > 0
  const isBusy = binaries.installingTools.has(cliTool) || binaries.upgradingTools.has(cliTool)
  const panelSettings = (panel && toolState.providers[panel.provider.id]) ?? EMPTY_PROVIDER_CONFIG
  const isCurrentPanel = panel?.provider.id === toolState.currentProviderId
  return (
    <PageFrame
      list={
        <CodeCliSidebar
          tools={TOOLS}
          selectedCliTool={cliTool}
          onSelectTool={(id) => navigate(`${ROOT}/${id}`, { replace: true })}
          statuses={statuses}
          installingTools={binaries.installingTools}
          upgradingTools={binaries.upgradingTools}
          providerSummaries={Object.fromEntries(TOOLS.map((id) => [id, summarize(id)]))}
        />
      }
    >
      <div data-ui="code.content" className="size-full">
        <CodeCliContentPanel
          key={cliTool}
          cliTool={cliTool}
          toolName={toolName}
          status={statuses[cliTool]}
          isBusy={isBusy}
          onInstall={(version) => void binaries.install(cliTool, version)}
          onUpgrade={() => void binaries.upgrade(cliTool, statuses[cliTool]?.latest)}
          onRemove={() => removal.requestRemove(cliTool)}
          onLaunch={launch.open}
          foreignConnection={foreignConnection}
          isProviderMissing={toolState.currentProviderId !== null && !current && !isLoading}
          onSwitchOff={() => void controller.switchOff()}
          onTakeOver={() => current && void controller.reapply(current)}
          list={
            hasProviders
              ? {
                  providers: supportedProviders,
                  currentProviderId: toolState.currentProviderId,
                  busyProviderId: controller.busyProviderId,
                  resolveMeta: (provider) =>
                    resolveProviderMetaForTool(cliTool, provider, toolState.providers[provider.id]),
                  onConfigure: controller.configure,
                  onToggleCurrent: (provider) => void controller.toggleCurrent(provider),
                  onReorder,
                }
              : undefined
          }
        />
      </div>
      <LaunchDialog
        {...launch.dialogProps}
        toolName={toolName}
        hint={
          statuses[cliTool]?.installed === false ? t('code.launch.installs_first', { toolName }) : undefined
        }
      />
      <ConfirmDialog {...removal.removeDialogProps} />
      {panel && panel.provider.id === CLI_OWN_LOGIN_PROVIDER_ID && (
        <OwnLoginConfigPanel
          key={cliTool}
          cliTool={cliTool}
          title={t('code.own_login.title', { toolName })}
          config={panelSettings.config}
          onSave={controller.saveOwnLogin}
          onClose={controller.closePanel}
        />
      )}
      {panel && panel.provider.id !== CLI_OWN_LOGIN_PROVIDER_ID && (
        <ConfigEditPanel
          key={`${cliTool} ${panel.provider.id}`}
          title={resolveProviderMetaForTool(cliTool, panel.provider, undefined).providerName}
          toolName={toolName}
          cliTool={cliTool}
          isGateway={isApiGatewayProviderId(panel.provider.id)}
          modelFilter={metadata.makeModelFilter(panel.provider.id)}
          models={modelsById}
          isWaiting={panel.isWaiting}
          willBeWritten={panel.isWaiting || isCurrentPanel}
          onClose={controller.closePanel}
          controller={{
            settings: panelSettings,
            isCurrent: isCurrentPanel,
            isReady: !metadata.isGatewayModelsLoading,
            onSubmit: (submission) => controller.saveConfig(panel, submission),
            onClose: controller.closePanel,
            tools: {
              cliTool,
              matches: (connection, modelId) => matches(cliTool, panel.provider, connection, modelId),
              build: async (choice, files) => {
                const isGateway = isApiGatewayProviderId(panel.provider.id)
                const models = isGateway ? gatewayModelsById : undefined
                const context = resolveCliConfigApplyContext(cliTool, panel.provider.id, choice, models)
                if (!context) return files
                return buildConfigFiles(
                  {
                    cliTool,
                    ...context,
                    configBlob: choice.config,
                    // Its key is made when it first starts.
                    ...(isGateway && {
                      gateway: { provider: panel.provider, apiKey: gateway.apiKey || '…' },
                    }),
                  },
                  files,
                )
              },
            },
          }}
        />
      )}
    </PageFrame>
  )

  /** What a tool works with, in one line. */
  function summarize(id: CodeCli): string | undefined {
    if (id === CodeCli.OPENCLAW) return openClawModelId ? modelsById.get(openClawModelId)?.name : undefined
    const { currentProviderId, providers: settings } = states.getState(id)
    if (!currentProviderId) return undefined
    if (currentProviderId === CLI_OWN_LOGIN_PROVIDER_ID)
      return t('code.own_login.title', { toolName: CLI_TOOL_NAMES[id] })
    const provider = [gateway.provider, ...providers].find((entry) => entry.id === currentProviderId)
    if (!provider) return undefined
    const { providerName, modelName } = resolveProviderMetaForTool(id, provider, settings[provider.id])
    return modelName ?? providerName
  }
}
