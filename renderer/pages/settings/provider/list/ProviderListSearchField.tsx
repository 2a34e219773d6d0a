import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { SearchInput } from '@renderer/components/kit'

interface ProviderListSearchFieldProps {
  value: string
  disabled?: boolean
  onValueChange: (value: string) => void
  /** Stands at the right end of the field. */
  trailing?: ReactNode
}

export function ProviderListSearchField({ value, onValueChange, ...rest }: ProviderListSearchFieldProps) {
  const { t } = useTranslation()
  return (
    <SearchInput
      {...rest}
      data-ui="settings.provider-list-search-field"
      size="sm"
      value={value}
      placeholder={t('settings.provider.search')}
      onValueChange={onValueChange}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || !value) return
        event.stopPropagation()
        onValueChange('')
      }}
    />
  )
}
