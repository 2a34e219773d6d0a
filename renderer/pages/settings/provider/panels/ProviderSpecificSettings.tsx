import {
  isAwsBedrockProvider,
  isClaudeCodeProviderId,
  isCodexProviderId,
  isGrokCliProviderId,
  isProviderSupportAuth,
  isVertexProvider,
  LOCAL_EMBEDDING_PROVIDER_ID,
  matchesPreset,
  type Provider,
} from '@shared/data/provider'
import { Fragment, type ReactNode } from 'react'

import { type ProviderMeta, useProviderMeta } from '../providerMeta'
import { ClaudeCodeSettings } from '../signIn/ClaudeCodeSettings'
import { LoginOauthPanel, LoginOauthRow } from '../signIn/LoginOauthPanel'
import { ProviderOauth } from '../signIn/ProviderOauth'
import { RadeonCloudBenefits } from '../signIn/RadeonCloudBenefits'
import { ZentriInSettings } from '../signIn/ZentriInSettings'
import { AwsBedrockSettings } from './AwsBedrockSettings'
import { DmxapiSettings } from './DmxapiSettings'
import { GithubCopilotSettings } from './GithubCopilotSettings'
import { GpuStackSettings, LmStudioSettings } from './KeepAliveSettings'
import { LocalEmbeddingSettings } from './LocalEmbeddingSettings'
import { OvmsSettings } from './OvmsSettings'
import { VertexAiSettings } from './VertexAiSettings'

type Placement = 'beforeAuth' | 'afterAuth'

interface ProviderSettingsEntry {
  key: string
  when: (context: { provider: Provider; meta: ProviderMeta }) => boolean
  /** `onConnected`: a key or a sign-in has come, so that the models can be fetched. */
  render: (providerId: string, provider: Provider, onConnected: () => void) => ReactNode
}

/**
 * What some providers ask for and no others. Above the credentials everybody's panels show; those after them are rows
 * of the same frame, and only for providers with credentials to enter.
 */
const PROVIDER_SPECIFIC_SETTINGS_REGISTRY: Readonly<Record<Placement, readonly ProviderSettingsEntry[]>> = {
  beforeAuth: [
    {
      key: 'radeon-cloud-benefits',
      when: ({ provider }) => matchesPreset(provider, 'radeon-cloud'),
      render: () => <RadeonCloudBenefits />,
    },
    {
      key: 'oauth',
      when: ({ provider }) => isProviderSupportAuth(provider),
      render: (_id, provider, onConnected) => <ProviderOauth provider={provider} onKeyAdded={onConnected} />,
    },
    {
      key: 'zentriin-settings',
      when: ({ provider }) => provider.id === 'zentriin',
      render: (_id, provider, onConnected) => (
        <ZentriInSettings provider={provider} onKeyAdded={onConnected} />
      ),
    },
    {
      key: 'local-embedding',
      when: ({ provider }) => provider.id === LOCAL_EMBEDDING_PROVIDER_ID,
      render: () => <LocalEmbeddingSettings />,
    },
    {
      key: 'ovms-settings',
      when: ({ provider }) => matchesPreset(provider, 'ovms'),
      render: () => <OvmsSettings />,
    },
    {
      key: 'dmxapi-settings',
      when: ({ meta }) => meta.isDmxapi,
      render: (providerId) => <DmxapiSettings providerId={providerId} />,
    },
    {
      key: 'claude-code-settings',
      when: ({ provider }) => isClaudeCodeProviderId(provider.id),
      render: () => <ClaudeCodeSettings />,
    },
    {
      key: 'codex-sign-in',
      when: ({ provider }) => isCodexProviderId(provider.id),
      render: (_id, provider, onConnected) => (
        <LoginOauthPanel provider={provider} i18nNs="codex" showAccountId onSignedIn={onConnected} />
      ),
    },
    {
      key: 'grok-cli-sign-in',
      when: ({ provider }) => isGrokCliProviderId(provider.id),
      render: (_id, provider, onConnected) => (
        <LoginOauthPanel provider={provider} i18nNs="grok_cli" onSignedIn={onConnected} />
      ),
    },
  ],
  afterAuth: [
    {
      key: 'lmstudio-settings',
      when: ({ provider }) => matchesPreset(provider, 'lmstudio'),
      render: (providerId) => <LmStudioSettings providerId={providerId} />,
    },
    {
      key: 'gpustack-settings',
      when: ({ provider }) => matchesPreset(provider, 'gpustack'),
      render: (providerId) => <GpuStackSettings providerId={providerId} />,
    },
    {
      key: 'copilot-settings',
      when: ({ provider }) => matchesPreset(provider, 'copilot'),
      render: (providerId, provider, onConnected) => (
        <>
          {providerId === 'copilot' && (
            <LoginOauthRow provider={provider} i18nNs="copilot" onSignedIn={onConnected} />
          )}
          <GithubCopilotSettings providerId={providerId} />
        </>
      ),
    },
    {
      key: 'aws-bedrock-settings',
      when: ({ provider }) => isAwsBedrockProvider(provider),
      render: (providerId) => <AwsBedrockSettings providerId={providerId} />,
    },
    {
      key: 'vertexai-settings',
      when: ({ provider }) => isVertexProvider(provider),
      render: (providerId) => <VertexAiSettings providerId={providerId} />,
    },
  ],
}

export function ProviderSpecificSettings({
  provider,
  placement,
  onConnected,
}: {
  provider: Provider
  placement: Placement
  onConnected: () => void
}) {
  const meta = useProviderMeta(provider.id)
  return PROVIDER_SPECIFIC_SETTINGS_REGISTRY[placement]
    .filter(({ when }) => when({ provider, meta }))
    .map(({ key, render }) => <Fragment key={key}>{render(provider.id, provider, onConnected)}</Fragment>)
}
