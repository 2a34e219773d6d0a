import { ChevronDownIcon } from 'lucide-react'
import { type ComponentProps, type KeyboardEvent, useRef } from 'react'

import { cn } from '../classes'
import { Input } from '../input/Input'
import { PopoverAnchor } from '../popover/Popover'
import { mergeUiProps, UiDataSlot } from '../uiProps'

interface SearchFieldProps extends ComponentProps<'input'> {
  open: boolean
  search: string
  chosenLabel: string | undefined
  onOpenChange: (open: boolean) => void
  onSearch: (text: string) => void
  /** Takes the highlighted option; false when there is none to take. */
  onPick: () => boolean
}

/** A closed choice field that is searched by typing into it. */
export function SearchField({
  open,
  search,
  chosenLabel,
  placeholder,
  onOpenChange,
  onSearch,
  onPick,
  className,
  style,
  ...rest
}: SearchFieldProps) {
  const hasMoved = useRef(false)

  const handleKey = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'ArrowDown' && !open) {
      event.preventDefault()
      onOpenChange(true)
    } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      hasMoved.current = true
    } else if (event.key === 'Enter' && open) {
      if (!search.trim() && !hasMoved.current) {
        event.preventDefault()
        onOpenChange(false)
      } else if (onPick()) event.preventDefault()
    }
  }

  return (
    <PopoverAnchor asChild>
      <UiDataSlot>
        <div className="flex w-full items-center" style={style}>
          <Input
            {...mergeUiProps(rest, 'ui.combobox')}
            className={cn(className, 'pr-9')}
            autoComplete="off"
            spellCheck={false}
            value={open ? search : (chosenLabel ?? '')}
            placeholder={open ? (chosenLabel ?? placeholder) : placeholder}
            onClick={() => onOpenChange(true)}
            onKeyDown={handleKey}
            onChange={(event) => {
              hasMoved.current = false
              // The closed field shows the choice; only what was typed into it is searched.
              const typed = (event.nativeEvent as InputEvent).data ?? ''
              if (!open) onOpenChange(true)
              onSearch(open ? event.target.value : typed)
            }}
          />
          <ChevronDownIcon
            size={16}
            aria-hidden
            className={cn(
              // Over the end of the input, however wide the caller makes it.
              'pointer-events-none -ml-7 shrink-0 opacity-50 transition-transform',
              open && 'rotate-180',
            )}
          />
        </div>
      </UiDataSlot>
    </PopoverAnchor>
  )
}
