import { foldText } from '@shared/utils/foldText'
import { CLI_OWN_LOGIN_PROVIDER_ID, CodeCli } from '@shared/data/preference'
import type { Provider } from '@shared/data/provider'
import { useTranslation } from 'react-i18next'

import { EmptyState, NoResults, ReorderableList } from '@renderer/components/kit'

import { hasOptions } from '../config/options'
import { OwnLoginCard, ProviderCard } from './ProviderCard'

interface ConfigListProps {
  selectedCliTool: CodeCli
  toolName: string
  /** In the person's order, with the tool's own sign-in and the gateway. */
  providers: readonly Provider[]
  currentProviderId: string | null
  /** That of a switch which is on its way. */
  busyProviderId: string | null
  resolveMeta: (provider: Provider) => { providerName: string; modelName: string | undefined }
  onConfigure: (provider: Provider) => void
  onToggleCurrent: (provider: Provider) => void
  /** Reports a failure by itself. */
  onReorder: (providers: Provider[]) => Promise<void>
  searchTerm?: string
}

export function ConfigList({
  selectedCliTool,
  toolName,
  providers,
  currentProviderId,
  busyProviderId,
  resolveMeta,
  onConfigure,
  onToggleCurrent,
  onReorder,
  searchTerm = '',
}: ConfigListProps) {
  const { t } = useTranslation()
  const nameOf = (provider: Provider) =>
    provider.id === CLI_OWN_LOGIN_PROVIDER_ID
      ? t('code.own_login.title', { toolName })
      : resolveMeta(provider).providerName
  const search = foldText(searchTerm.trim())
  const visible = providers.filter((provider) => foldText(nameOf(provider)).includes(search))

  if (providers.length === 0)
    return (
      <EmptyState
        preset="no-code-tool"
        title={t('code.no_providers_title')}
        description={t('code.no_providers_description')}
      />
    )
  if (visible.length === 0)
    return (
      <p data-ui="code.config-list" className="py-6 text-center text-sm text-muted-foreground">
        <NoResults text={t('code.no_matching_providers')} />
      </p>
    )
  const ignore = () => undefined // The page has told it.
  return (
    <ReorderableList
      items={[...providers]}
      visibleItems={visible}
      getId={({ id }) => id}
      gap="0.5rem"
      isPointerOnly
      itemStyle={{ cursor: 'default' }}
      onReorder={onReorder}
      onReorderError={ignore}
      renderItem={(provider, _, { dragging }) => {
        const isOwnLogin = provider.id === CLI_OWN_LOGIN_PROVIDER_ID
        const card = {
          name: nameOf(provider),
          isCurrent: provider.id === currentProviderId,
          isBusy: provider.id === busyProviderId,
          isDragging: dragging,
          onToggleCurrent: () => onToggleCurrent(provider),
          onMoveToTop:
            provider === providers[0]
              ? undefined
              : () => {
                  const others = providers.filter((other) => other !== provider)
                  onReorder([provider, ...others]).catch(ignore)
                },
        }
        return isOwnLogin ? (
          <OwnLoginCard
            {...card}
            cliTool={selectedCliTool}
            onConfigure={hasOptions(selectedCliTool) ? () => onConfigure(provider) : undefined}
          />
        ) : (
          <ProviderCard
            {...card}
            provider={provider}
            modelName={resolveMeta(provider).modelName}
            onConfigure={() => onConfigure(provider)}
          />
        )
      }}
    />
  )
}

export const getAddProviderHintKey = (cliTool: CodeCli): string => {
  if (cliTool === CodeCli.CLAUDE_CODE) return 'code.add_provider_hint_anthropic_messages'
  if (cliTool === CodeCli.OPENAI_CODEX) return 'code.add_provider_hint_openai_responses'
  if (cliTool === CodeCli.GEMINI_CLI) return 'code.add_provider_hint_gemini'
  return 'code.add_provider_hint'
}
