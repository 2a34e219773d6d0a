import type { Provider } from '@shared/data/provider'
import { ExternalLinkIcon, ZapIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { IconButton, Switch } from '@renderer/components/kit'
import { ProviderAvatar } from '@renderer/components/provider'
import { tellFailure } from '@renderer/services/tellFailure'

import { useProviderEnable, useProviderMeta } from '../providerMeta'
import { ProviderApiOptionsDrawer } from './ProviderApiOptionsDrawer'

export function ProviderHeader({ provider }: { provider: Provider }) {
  const { t } = useTranslation()
  const { fancyProviderName, officialWebsite, showApiOptionsButton } = useProviderMeta(provider.id)
  const { toggleProviderEnabled } = useProviderEnable(provider.id)
  const [apiOptionsOpen, setApiOptionsOpen] = useState(false)
  const [isTogglingEnabled, setIsTogglingEnabled] = useState(false)

  const handleToggleEnabled = async (isEnabled: boolean) => {
    if (isTogglingEnabled) return
    setIsTogglingEnabled(true)
    try {
      await toggleProviderEnabled(isEnabled)
    } catch (error) {
      tellFailure(error, 'settings.provider.save_failed')
    } finally {
      setIsTogglingEnabled(false)
    }
  }
  const optionsLabel = t('settings.provider.api.options.label')
  return (
    <div className="mx-auto w-full max-w-180 px-6 @max-xl/settings:px-3">
      <div data-ui="settings.provider-header" className="flex h-13 items-center gap-3 pr-4 pl-4">
        <ProviderAvatar provider={provider} size={24} className="border" displayContext="provider-list" />
        <h1 className="min-w-0 truncate text-base font-semibold">
          {officialWebsite ? (
            <a
              href={officialWebsite}
              target="_blank"
              rel="noreferrer"
              aria-label={`${fancyProviderName} · ${t('settings.provider.oauth.official_website')}`}
              className="group/link inline-flex max-w-full items-center gap-1.5"
            >
              <span className="truncate">{fancyProviderName}</span>
              <ExternalLinkIcon
                size={13}
                aria-hidden
                className="shrink-0 text-icon opacity-0 group-hover/link:opacity-100 group-focus-visible/link:opacity-100"
              />
            </a>
          ) : (
            fancyProviderName
          )}
        </h1>
        {showApiOptionsButton && (
          <IconButton label={optionsLabel} onClick={() => setApiOptionsOpen(true)}>
            <ZapIcon aria-hidden />
          </IconButton>
        )}
        <Switch
          size="sm"
          className="ml-auto"
          aria-label={fancyProviderName}
          checked={provider.isEnabled}
          disabled={isTogglingEnabled}
          onCheckedChange={(isEnabled) => void handleToggleEnabled(isEnabled)}
        />
      </div>
      <ProviderApiOptionsDrawer
        provider={provider}
        open={apiOptionsOpen}
        onClose={() => setApiOptionsOpen(false)}
      />
    </div>
  )
}
