import { SearchIcon, XIcon } from 'lucide-react'
import { type CSSProperties, memo, type ReactElement, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '../button/Button'
import { cn } from '../classes'
import { Input } from '../input/Input'
import { Tooltip } from '../tooltip/Tooltip'

interface CollapsibleSearchBarProps {
  onSearch: (text: string) => void
  placeholder?: string
  tooltip?: string
  icon?: ReactElement
  style?: CSSProperties
}

/** A search field that is collapsed to a button until it is needed. */
export const CollapsibleSearchBar = memo(function CollapsibleSearchBar({
  onSearch,
  placeholder,
  tooltip,
  icon,
  style,
}: CollapsibleSearchBarProps) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  const [text, setText] = useState('')
  const opener = useRef<HTMLButtonElement>(null)
  const field = useRef<HTMLInputElement>(null)

  const search = (next: string) => {
    setText(next)
    onSearch(next)
  }
  const close = () => {
    if (text) search('')
    setIsOpen(false)
    requestAnimationFrame(() => opener.current?.focus())
  }

  return (
    <div
      data-ui="ui.collapsible-search-bar"
      className="relative flex h-8 items-center justify-end"
      style={style}
    >
      <div
        className={cn(
          'relative overflow-hidden transition-[width,opacity] duration-200 ease-out',
          isOpen ? 'w-52 overflow-visible opacity-100' : 'w-0 opacity-0',
        )}
        inert={!isOpen}
      >
        <Input
          ref={field}
          value={text}
          placeholder={placeholder ?? t('common.search')}
          aria-label={placeholder ?? t('common.search')}
          className="h-8 pr-8 pl-8 text-sm"
          onChange={(event) => search(event.target.value)}
          onBlur={() => !text && setIsOpen(false)}
          onKeyDown={(event) => {
            if (event.key !== 'Escape') return
            event.stopPropagation()
            close()
          }}
        />
        <SearchIcon size={14} aria-hidden className="absolute top-2.25 left-2.5 text-icon" />
        <button
          type="button"
          aria-label={t('common.clear')}
          className="absolute top-1.5 right-1.5 flex size-5 items-center justify-center rounded-sm text-icon hover:bg-accent"
          onClick={close}
        >
          <XIcon size={14} aria-hidden />
        </button>
      </div>
      {!isOpen && (
        <Tooltip content={tooltip ?? t('common.search')} delay={300}>
          <Button
            ref={opener}
            type="button"
            variant="ghost"
            size="icon-navbar"
            aria-label={tooltip ?? t('common.search')}
            onClick={() => {
              setIsOpen(true)
              requestAnimationFrame(() => field.current?.focus())
            }}
          >
            {icon ?? <SearchIcon aria-hidden />}
          </Button>
        </Tooltip>
      )}
    </div>
  )
})
