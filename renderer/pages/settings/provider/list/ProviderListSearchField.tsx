import type { KeyboardEventHandler, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { SearchInput } from '@renderer/components/kit'

interface ProviderListSearchFieldProps {
  value: string
  disabled?: boolean
  onValueChange: (value: string) => void
  onKeyDown?: KeyboardEventHandler<HTMLInputElement>
  /** Stands at the right end of the field. */
  trailing?: ReactNode
}

export function ProviderListSearchField(props: ProviderListSearchFieldProps) {
  const { t } = useTranslation()
  return (
    <SearchInput
      {...props}
      data-ui="settings.provider-list-search-field"
      size="sm"
      placeholder={t('settings.provider.search')}
    />
  )
}
