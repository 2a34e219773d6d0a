import { SearchIcon, XIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { InputGroup, InputGroupAddon, InputGroupButton, InputGroupInput } from '@renderer/components/kit'

interface ProviderListSearchFieldProps {
  value: string
  disabled?: boolean
  onValueChange: (value: string) => void
  /** Stands at the right end of the field. */
  trailing?: ReactNode
}

export function ProviderListSearchField({
  value,
  disabled,
  onValueChange,
  trailing,
}: ProviderListSearchFieldProps) {
  const { t } = useTranslation()
  return (
    <InputGroup size="sm" data-ui="settings.provider-list-search-field">
      <InputGroupAddon>
        <SearchIcon aria-hidden />
      </InputGroupAddon>
      <InputGroupInput
        value={value}
        disabled={disabled}
        placeholder={t('settings.provider.search')}
        aria-label={t('settings.provider.search')}
        className="pl-2"
        onChange={(event) => onValueChange(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Escape' || !value) return
          event.stopPropagation()
          onValueChange('')
        }}
      />
      <InputGroupAddon align="inline-end">
        {value && (
          <InputGroupButton
            type="button"
            size="icon-xs"
            aria-label={t('common.clear')}
            disabled={disabled}
            onClick={({ currentTarget }) => {
              // The button goes with the text, and would take the focus along.
              currentTarget.closest('[data-slot=input-group]')?.querySelector('input')?.focus()
              onValueChange('')
            }}
          >
            <XIcon size={14} aria-hidden />
          </InputGroupButton>
        )}
        {trailing}
      </InputGroupAddon>
    </InputGroup>
  )
}
