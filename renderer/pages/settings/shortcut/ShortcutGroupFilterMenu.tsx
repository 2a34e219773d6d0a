import { CheckIcon, ChevronDownIcon, FunnelIcon } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  cn,
  MenuItem,
  MenuList,
  Popover,
  PopoverContent,
  PopoverTrigger,
} from '@renderer/components/kit'

interface ShortcutGroup<Key extends string = string> {
  key: Key
  label: string
  icon: ReactNode
  count: number
}

interface ShortcutGroupFilterMenuProps<Key extends string> {
  groups: readonly ShortcutGroup<Key>[]
  activeGroup: Key
  onSelect: (key: Key) => void
}

export function ShortcutGroupFilterMenu<Key extends string>({
  groups,
  activeGroup,
  onSelect,
}: ShortcutGroupFilterMenuProps<Key>) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>
        <Button size="sm" variant="outline">
          <FunnelIcon aria-hidden size={14} />
          {t('settings.shortcuts.filter')}
          <ChevronDownIcon aria-hidden size={14} className="opacity-50" />
        </Button>
      </PopoverTrigger>
      <PopoverContent align="start" className="w-auto min-w-56 p-1">
        <MenuList>
          {groups.map(({ key, label, icon, count }) => (
            <MenuItem
              key={key}
              icon={icon}
              label={label}
              aria-pressed={key === activeGroup}
              suffix={
                <span className="flex items-center gap-1.5">
                  {count}
                  <CheckIcon aria-hidden size={14} className={cn(key !== activeGroup && 'invisible')} />
                </span>
              }
              onClick={() => {
                onSelect(key)
                setIsOpen(false)
              }}
            />
          ))}
        </MenuList>
      </PopoverContent>
    </Popover>
  )
}
