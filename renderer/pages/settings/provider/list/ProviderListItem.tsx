import { QUOR_PROVIDER_ID } from '@shared/data/presets/quor'
import { hasAddress, type Provider } from '@shared/data/provider'
import { memo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { type CommandMenuExtraItem, MoreMenu } from '@renderer/command'
import { cn } from '@renderer/components/kit'
import { ProviderAvatar } from '@renderer/components/provider'
import { getProviderDisplayName } from '@renderer/hooks/providers'

/** The service that every profile starts with may be switched on before anybody has said where it is. */
const isConnected = (provider: Provider) =>
  provider.isEnabled && (provider.id !== QUOR_PROVIDER_ID || hasAddress(provider))

interface ProviderListItemProps {
  provider: Provider
  selected: boolean
  /** The arrow keys lead to the others. */
  isTabStop: boolean
  /** Once it has been in sight. Until then the row is bare: there for the keyboard, screen readers and dragging, and nothing to draw. */
  isDrawn: boolean
  /** These two are the same for all rows and for good: a row takes a while to draw. */
  onSelect: (providerId: string) => void
  getMenu: (provider: Provider) => CommandMenuExtraItem[]
}

/** One service, with its menu behind a button, and behind a right click, which the list answers. */
export const ProviderListItemWithContextMenu = memo(function ProviderListItemWithContextMenu({
  provider,
  selected,
  isTabStop,
  isDrawn,
  onSelect,
  getMenu,
}: ProviderListItemProps) {
  const { t } = useTranslation()
  const name = getProviderDisplayName(provider)
  // Eighty menus at once would hold up the page.
  const [isNear, setIsNear] = useState(false)
  return (
    <div
      data-provider={provider.id}
      onPointerEnter={() => setIsNear(true)}
      onFocus={() => setIsNear(true)}
      className={cn(
        'group flex h-9 items-center rounded-lg text-sm',
        selected ? 'bg-accent font-medium' : 'hover:bg-accent/60',
      )}
    >
      <button
        type="button"
        tabIndex={isTabStop ? 0 : -1}
        aria-current={selected ? 'page' : undefined}
        title={name}
        className="flex h-full min-w-0 flex-1 items-center gap-2.5 rounded-lg pl-2 text-left"
        onClick={() => onSelect(provider.id)}
      >
        {isDrawn && (
          <>
            <ProviderAvatar provider={provider} size={22} displayContext="provider-list" className="border" />
            <span className={cn('min-w-0 flex-1 truncate', !provider.isEnabled && 'text-muted-foreground')}>
              {name}
            </span>
          </>
        )}
      </button>
      {isConnected(provider) && (
        <span
          role="img"
          aria-label={t('common.enabled')}
          className="mx-3 size-1.5 shrink-0 rounded-full bg-primary group-focus-within:hidden group-hover:hidden"
        />
      )}
      {isNear && (
        <MoreMenu
          name={name}
          getItems={() => getMenu(provider)}
          className="mr-1 hidden size-6 group-focus-within:flex group-hover:flex data-[state=open]:flex"
        />
      )}
    </div>
  )
})
