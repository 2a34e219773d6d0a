import { isAwsBedrockProvider, isVertexProvider, matchesPreset, type Provider } from '@shared/data/provider'
import { Fragment, type ReactNode } from 'react'

import { type ProviderMeta, useProviderMeta } from '../providerMeta'
import { AwsBedrockSettings } from './AwsBedrockSettings'
import { DmxapiSettings } from './DmxapiSettings'
import { GithubCopilotSettings } from './GithubCopilotSettings'
import { GpuStackSettings, LmStudioSettings } from './KeepAliveSettings'
import { VertexAiSettings } from './VertexAiSettings'

type Placement = 'beforeAuth' | 'afterAuth'

interface ProviderSettingsEntry {
  key: string
  when: (context: { provider: Provider; meta: ProviderMeta }) => boolean
  render: (providerId: string) => ReactNode
}

/**
 * What some providers ask for and no others. Above the credentials everybody's panels show; those after them are rows
 * of the same frame, and only for providers with credentials to enter.
 */
const PROVIDER_SPECIFIC_SETTINGS_REGISTRY: Readonly<Record<Placement, readonly ProviderSettingsEntry[]>> = {
  beforeAuth: [
    {
      key: 'dmxapi-settings',
      when: ({ meta }) => meta.isDmxapi,
      render: (providerId) => <DmxapiSettings providerId={providerId} />,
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
      render: (providerId) => <GithubCopilotSettings providerId={providerId} />,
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
}: {
  provider: Provider
  placement: Placement
}) {
  const meta = useProviderMeta(provider.id)
  return PROVIDER_SPECIFIC_SETTINGS_REGISTRY[placement]
    .filter(({ when }) => when({ provider, meta }))
    .map(({ key, render }) => <Fragment key={key}>{render(provider.id)}</Fragment>)
}
