import type { UniqueModelId } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import type { AiUsageRecord, UsageGrouping } from '@shared/data/usage'
import type { TFunction } from 'i18next'
import type { ReactNode } from 'react'

import { getModelLogoRef, IconAvatar, useIcon } from '@renderer/assets/logos'
import { Avatar, AvatarFallback, cn, EmojiIcon } from '@renderer/components/kit'
import { ProviderAvatar } from '@renderer/components/provider'
import { getProviderDisplayName } from '@renderer/hooks/providers'

import type { Bucket } from './statistics'

type ProviderInfo = Pick<Provider, 'id' | 'name' | 'presetProviderId' | 'logo' | 'logoSrc'>

/** A model's id as people know it: without its provider. */
export const displayModelId = (modelId: string | null | undefined): string => modelId?.split('::').pop() ?? ''

interface LabelProps {
  children?: ReactNode
  size?: number
  className?: string
}

const labelLook = 'inline-flex min-w-0 items-center gap-2'

function UsageProviderLabel({
  provider,
  children,
  size = 18,
  className,
}: LabelProps & { provider: ProviderInfo }) {
  return (
    <span data-ui="settings.usage-provider-label" className={cn(labelLook, className)}>
      <UsageProviderAvatar provider={provider} size={size} />
      <span className="min-w-0 wrap-anywhere">{children ?? provider.name}</span>
    </span>
  )
}

const UsageProviderAvatar = ProviderAvatar

interface ModelProps {
  modelId: string | null | undefined
  providerId: string
  size?: number
}

function UsageModelAvatar({ modelId, providerId, size = 18 }: ModelProps) {
  const name = displayModelId(modelId)
  const model = modelId ? { id: modelId as UniqueModelId, name: name || modelId, providerId } : undefined
  const icon = useIcon(getModelLogoRef(model, providerId))
  if (icon) return <IconAvatar icon={icon} size={size} />
  return <LetterAvatar letter={(name || providerId || '?').charAt(0).toUpperCase()} size={size} />
}

export function UsageModelLabel({
  modelId,
  providerId,
  children,
  size = 18,
  className,
}: LabelProps & ModelProps) {
  return (
    <span data-ui="settings.usage-model-label" className={cn(labelLook, className)}>
      <UsageModelAvatar modelId={modelId} providerId={providerId} size={size} />
      <span className="min-w-0 wrap-anywhere">{children}</span>
    </span>
  )
}

interface SourceProps extends LabelProps {
  sourceType: string | null | undefined
  sourceIcon: string | null | undefined
}

const SOURCE_LETTERS: Record<string, string> = { agent: 'G', assistant: 'A' }

function UsageSourceLabel({ sourceType, sourceIcon, children, size = 18, className }: SourceProps) {
  return (
    <span data-ui="settings.usage-source-label" className={cn(labelLook, className)}>
      {sourceIcon ? (
        <EmojiIcon emoji={sourceIcon} size={size} fontSize={Math.max(10, Math.round(size * 0.58))} />
      ) : (
        <LetterAvatar letter={SOURCE_LETTERS[sourceType ?? ''] ?? '?'} size={size} />
      )}
      <span className="min-w-0 wrap-anywhere">{children}</span>
    </span>
  )
}

function LetterAvatar({ letter, size }: { letter: string; size: number }) {
  return (
    <Avatar className="rounded-full" style={{ width: size, height: size }}>
      <AvatarFallback className="bg-muted text-[0.625rem] text-muted-foreground">{letter}</AvatarFallback>
    </Avatar>
  )
}

// ---- what groups are called -----------------------------------------------------------------------------

type ApiKeyIdentity = Pick<
  AiUsageRecord,
  'apiKeyId' | 'apiKeyLabel' | 'apiKeyMasked' | 'apiKeyAttribution' | 'authMethod'
>

function getApiKeyLabel(key: ApiKeyIdentity, t: TFunction): string {
  if (key.apiKeyAttribution === 'auth') {
    return [t('settings.usage.cards.providerAuth'), key.authMethod].filter(Boolean).join(' · ')
  }
  if (!key.apiKeyId) return t('settings.usage.cards.unattributedApiKey')
  return key.apiKeyLabel || key.apiKeyMasked || key.apiKeyId
}

/** Names and draws the groups of one grouping; providers that are gone keep the name that was recorded. */
export function createBucketLabels(grouping: UsageGrouping, providers: readonly Provider[], t: TFunction) {
  const getProviderInfo = (id: string, recordedName?: string | null): ProviderInfo =>
    providers.find((provider) => provider.id === id) ?? { id, name: recordedName || id }
  const getProviderName = (id: string, recordedName?: string | null) =>
    getProviderDisplayName(getProviderInfo(id, recordedName)) || t('settings.usage.cards.none')

  const getLabel = (bucket: Bucket): string => {
    const { providerId, providerName } = bucket
    if (grouping === 'provider') return getProviderName(providerId ?? '', providerName)
    if (grouping === 'model') return displayModelId(bucket.modelId) || t('settings.usage.cards.none')
    if (grouping === 'source') return bucket.sourceName || t('settings.usage.cards.none')
    return getApiKeyLabel(
      {
        apiKeyId: bucket.apiKeyId ?? null,
        apiKeyLabel: bucket.apiKeyLabel ?? null,
        apiKeyMasked: bucket.apiKeyMasked ?? null,
        apiKeyAttribution: bucket.apiKeyAttribution ?? 'unknown',
        authMethod: bucket.authMethod ?? null,
      },
      t,
    )
  }

  const renderLabel = (bucket: Bucket): ReactNode => {
    const label = getLabel(bucket)
    const providerId = bucket.providerId ?? ''
    if (grouping === 'model') {
      return (
        <UsageModelLabel modelId={bucket.modelId} providerId={providerId}>
          {label}
        </UsageModelLabel>
      )
    }
    if (grouping === 'source') {
      return (
        <UsageSourceLabel sourceType={bucket.sourceType} sourceIcon={bucket.sourceIcon}>
          {label}
        </UsageSourceLabel>
      )
    }
    return (
      <UsageProviderLabel provider={getProviderInfo(providerId, bucket.providerName)}>
        {label}
      </UsageProviderLabel>
    )
  }
  return { getLabel, renderLabel }
}
