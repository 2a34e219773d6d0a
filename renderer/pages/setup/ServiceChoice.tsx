import type { Provider } from '@shared/data/provider'
import { CheckIcon, PlusIcon } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { sayAgain, SearchInput } from '@renderer/components/kit'
import { ProviderAvatar } from '@renderer/components/provider'
import { getProviderDisplayName, useProviders } from '@renderer/hooks/providers'

import { listServices } from './services'
import { StepHeading } from './StepHeading'

interface ServiceChoiceProps {
  title: string
  onChoose: (provider?: Provider) => void
}

export function ServiceChoice({ title, onChoose }: ServiceChoiceProps) {
  const { t } = useTranslation()
  const { providers, isLoading } = useProviders()
  const [search, setSearch] = useState('')
  const services = listServices(providers, search)

  return (
    <>
      <StepHeading title={title}>{t('setup.service.description')}</StepHeading>
      <form
        onSubmit={(event) => {
          event.preventDefault()
          if (search.trim()) onChoose(services[0])
        }}
      >
        <SearchInput
          autoFocus
          aria-label={t('settings.provider.search')}
          placeholder={t('setup.service.search')}
          value={search}
          onValueChange={setSearch}
          onClear={() => {
            setSearch('')
            // Screen readers miss that the keyboard comes back from the button, and let nobody type.
            sayAgain(document.activeElement as HTMLElement)
          }}
        />
      </form>
      <ul className="mt-4 grid grid-cols-2 gap-2" aria-busy={isLoading}>
        {services.map((provider) => (
          <ServiceRow
            key={provider.id}
            icon={<ProviderAvatar provider={provider} size={28} className="border" />}
            name={getProviderDisplayName(provider)}
            isConnected={provider.isEnabled}
            onChoose={() => onChoose(provider)}
          />
        ))}
        {!isLoading && (
          <ServiceRow
            icon={
              <span className="flex size-7 items-center justify-center rounded-full bg-secondary text-icon">
                <PlusIcon size={16} aria-hidden />
              </span>
            }
            name={t('setup.service.other')}
            onChoose={() => onChoose()}
          />
        )}
      </ul>
    </>
  )
}

interface ServiceRowProps {
  icon: ReactNode
  name: string
  isConnected?: boolean
  onChoose: () => void
}

function ServiceRow({ icon, name, isConnected = false, onChoose }: ServiceRowProps) {
  const { t } = useTranslation()
  return (
    <li>
      <button
        type="button"
        className="flex h-13 w-full items-center gap-3 rounded-lg border bg-raised px-3 text-left text-base font-medium shadow-xs transition-colors hover:bg-raised-hover"
        onClick={onChoose}
      >
        {icon}
        <span className="min-w-0 flex-1 truncate">{name}</span>
        {isConnected && (
          <CheckIcon size={16} aria-label={t('common.enabled')} className="shrink-0 text-success" />
        )}
      </button>
    </li>
  )
}
