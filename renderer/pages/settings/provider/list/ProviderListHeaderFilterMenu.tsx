import type { Provider } from '@shared/data/provider'
import { CheckIcon, ListFilterIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  cn,
  InputGroupButton,
  MenuItem,
  MenuList,
  Popover,
  PopoverContent,
  PopoverTrigger,
} from '@renderer/components/kit'

const FILTER_MENU_OPTIONS = [
  { mode: 'all', labelKey: 'settings.provider.filter.all' },
  { mode: 'enabled', labelKey: 'settings.provider.filter.enabled' },
  { mode: 'disabled', labelKey: 'settings.provider.filter.disabled' },
] as const
export type FilterMode = (typeof FILTER_MENU_OPTIONS)[number]['mode']

export const isFilterMatch = ({ isEnabled }: Provider, mode: FilterMode): boolean =>
  mode === 'all' || isEnabled === (mode === 'enabled')

interface ProviderListHeaderFilterMenuProps {
  filterMode: FilterMode
  disabled?: boolean
  triggerClassName?: string
  triggerIconSize?: number
  onFilterChange: (mode: FilterMode) => void
}

export function ProviderListHeaderFilterMenu({
  filterMode,
  disabled,
  triggerClassName,
  triggerIconSize = 14,
  onFilterChange,
}: ProviderListHeaderFilterMenuProps) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>
        <InputGroupButton
          type="button"
          size="icon-xs"
          aria-label={t('settings.provider.filter.label')}
          disabled={disabled}
          className={triggerClassName}
        >
          <ListFilterIcon
            size={triggerIconSize}
            aria-hidden
            className={cn(filterMode !== 'all' && 'text-primary')}
          />
        </InputGroupButton>
      </PopoverTrigger>
      <PopoverContent align="end" className="w-40 p-1">
        <MenuList>
          {FILTER_MENU_OPTIONS.map(({ mode, labelKey }) => (
            <MenuItem
              key={mode}
              label={t(labelKey)}
              active={mode === filterMode}
              suffix={mode === filterMode && <CheckIcon size={14} aria-hidden />}
              onClick={() => {
                onFilterChange(mode)
                setIsOpen(false)
              }}
            />
          ))}
        </MenuList>
      </PopoverContent>
    </Popover>
  )
}
