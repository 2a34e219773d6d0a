import { isLoginBasedProvider, type Provider } from '@shared/data/provider'
import { useCallback, useState } from 'react'

import { cn } from '@renderer/components/kit'
import { useProvider } from '@renderer/hooks/providers'

import { AuthenticationSection } from '../connection/AuthenticationSection'
import { useProviderOnboardingAutoEnable } from '../connection/useProviderOnboardingAutoEnable'
import { ModelListHealthProvider, useModelListHealthRun } from '../models/health/ModelListHealthProvider'
import { ModelList } from '../models/ModelList'
import { ProviderHeader } from './ProviderHeader'

interface ProviderSettingProps {
  providerId: string
  /** Somebody is connecting their first service: with its key it is switched on. */
  isOnboarding?: boolean
  /** The list of its models opens by itself. */
  isJustAdded?: boolean
}

/** All there is to set of one provider: how to get in, and its models. */
export function ProviderSetting({
  providerId,
  isOnboarding = false,
  isJustAdded = false,
}: ProviderSettingProps) {
  const { provider } = useProvider(providerId)
  useProviderOnboardingAutoEnable({ providerId, isOnboarding })
  if (!provider) return null
  return (
    <div
      data-ui="settings.provider-setting.provider-detail-shell"
      data-testid="provider-detail-shell"
      className="flex h-full min-w-0 flex-1 flex-col"
    >
      <ProviderHeader provider={provider} />
      <ModelListHealthProvider providerId={providerId}>
        <ProviderSettingSections provider={provider} isJustAdded={isJustAdded} />
      </ModelListHealthProvider>
    </div>
  )
}

interface SectionsProps {
  provider: Provider
  isJustAdded: boolean
}

function ProviderSettingSections({ provider, isJustAdded }: SectionsProps) {
  const { openHealthCheck } = useModelListHealthRun()
  const [modelPullGuideVersion, setModelPullGuideVersion] = useState(0)
  const requestModelPullGuide = useCallback(() => setModelPullGuideVersion((version) => version + 1), [])
  return (
    <div className="min-h-0 flex-1">
      <ModelList
        provider={provider}
        modelPullGuideVersion={modelPullGuideVersion}
        opensModelPull={isJustAdded}
        above={
          <div className={cn('pt-2', isLoginBasedProvider(provider) && '-mb-3')}>
            <AuthenticationSection
              provider={provider}
              onOpenModelHealthCheck={openHealthCheck}
              onRequestModelPullGuide={requestModelPullGuide}
            />
          </div>
        }
      />
    </div>
  )
}
