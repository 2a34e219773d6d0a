import { foldText } from '@shared/utils/foldText'
import { getProviderLabelKey, isSystemProviderId } from '@shared/data/provider'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { loadProviderIconCatalog, PROVIDER_ICON_META_CATALOG } from '@renderer/assets/logos'
import { NormalTooltip, ProviderAvatarPrimitive, Scrollbar, SearchInput } from '@renderer/components/kit'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ProviderLogoPicker')

type Catalog = Awaited<ReturnType<typeof loadProviderIconCatalog>>

/** The built-in logos, for a provider that has none. */
export function ProviderLogoPicker({ onProviderClick }: { onProviderClick: (logoId: string) => void }) {
  const { t } = useTranslation()
  const [search, setSearch] = useState('')
  const [catalog, setCatalog] = useState<Catalog>({})
  useEffect(() => {
    let isShown = true
    loadProviderIconCatalog().then(
      (loaded) => isShown && setCatalog(loaded),
      (error: unknown) => logger.warn('Failed to load provider icon catalog:', error),
    )
    return () => {
      isShown = false
    }
  }, [])

  const words = foldText(search.trim())
  const logos = Object.entries(PROVIDER_ICON_META_CATALOG)
    .map(([id, meta]) => ({ id, name: isSystemProviderId(id) ? t(getProviderLabelKey(id)) : meta.name }))
    .filter(({ name }) => foldText(name).includes(words))
  return (
    <div data-ui="ui.provider-logo-picker" className="flex w-87.5 flex-col gap-3">
      <SearchInput
        size="sm"
        autoFocus
        value={search}
        placeholder={t('common.search')}
        onValueChange={setSearch}
      />
      <Scrollbar className="max-h-75">
        <div className="grid grid-cols-5 justify-items-center gap-2 pb-1">
          {logos.map(({ id, name }) => (
            <NormalTooltip key={id} content={name} delayDuration={300}>
              <button
                type="button"
                aria-label={name}
                className="flex size-13 items-center justify-center rounded-full hover:bg-accent"
                onClick={(event) => {
                  event.stopPropagation()
                  onProviderClick(id)
                }}
              >
                <ProviderAvatarPrimitive providerId={id} providerName={name} logo={catalog[id]} size={40} />
              </button>
            </NormalTooltip>
          ))}
        </div>
      </Scrollbar>
    </div>
  )
}
