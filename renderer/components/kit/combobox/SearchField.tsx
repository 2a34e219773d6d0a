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
  /** Selects the highlighted option. Returns false when there is none. */
  onPick: () => boolean
}

/** The closed field of a combobox as a text input: typing in it searches the list. */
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
              // The closed field contains the selected label, so only the newly typed text is searched for.
              const typed = (event.nativeEvent as InputEvent).data ?? ''
              if (!open) onOpenChange(true)
              onSearch(open ? event.target.value : typed)
            }}
          />
          <ChevronDownIcon
            size={16}
            aria-hidden
            className={cn(
              // Overlaps the end of the input, whatever width the caller gives it.
              'pointer-events-none -ml-7 shrink-0 opacity-50 transition-transform',
              open && 'rotate-180',
            )}
          />
        </div>
      </UiDataSlot>
    </PopoverAnchor>
  )
}
