import { type ComponentProps, type ReactElement, type ReactNode, type Ref } from 'react'
import { useTranslation } from 'react-i18next'

import {
  cn,
  Popover,
  PopoverContent,
  type PopoverContentProps,
  type PopoverProps,
  PopoverTrigger,
  SearchInput,
  UiDataSlot,
} from '@renderer/components/kit'

export interface SelectorBottomAction {
  /** "selectable" stays pressed while it is selected. */
  type?: 'selectable' | 'action'
  selected?: boolean
  disabled?: boolean
  icon?: ReactNode
  label: string
  onClick: () => void
}

interface SelectorShellProps
  extends
    Pick<PopoverProps, 'open' | 'onOpenChange' | 'mountStrategy'>,
    Pick<PopoverContentProps, 'side' | 'align' | 'onKeyDown'> {
  trigger: ReactElement<{ 'data-ui'?: string }>
  /** The pointer or the focus has come to the trigger: time to fetch what the list will show. */
  onApproach?: () => void
  /** Names the panel to screen readers. */
  label: string
  /** Whatever floats beside the rows of its list belongs into the panel. */
  panelRef?: Ref<HTMLDivElement>
  className?: string
  /** A `SelectorPanel`. */
  children: ReactNode
}

/** The frame of a picker, which knows nothing of what is typed in it: a letter leaves it as it is. */
export function SelectorShell({
  trigger,
  onApproach,
  label,
  side,
  align = 'start',
  onKeyDown,
  panelRef,
  className,
  children,
  ...rest
}: SelectorShellProps) {
  return (
    <Popover {...rest}>
      <PopoverTrigger asChild onPointerEnter={onApproach} onFocus={onApproach}>
        <UiDataSlot>{trigger}</UiDataSlot>
      </PopoverTrigger>
      <PopoverContent
        ref={panelRef}
        aria-label={label}
        side={side}
        align={align}
        collisionPadding={8}
        onKeyDown={onKeyDown}
        className={cn(
          'flex max-h-[min(28rem,var(--radix-popover-content-available-height))] w-80 flex-col gap-1.5 p-1.5 *:shrink-0',
          className,
        )}
      >
        {children}
      </PopoverContent>
    </Popover>
  )
}

interface SelectorPanelProps {
  search?: {
    value: string
    onChange: (text: string) => void
    placeholder: string
    /** Ties the field to the list that it narrows, for screen readers. */
    inputProps?: ComponentProps<'input'>
  }
  /** Narrows the list further, below the search field. */
  filters?: ReactNode
  /** What several choices have in common: how many they are, a way to end. */
  selectionBar?: ReactNode
  bottomActions?: readonly SelectorBottomAction[]
  /** All rows together, in pixels; where there is less room the list scrolls. */
  listHeight: number
  /** The list, which fills its parent. */
  children: ReactNode
}

/** Never higher, not even before the panel is placed: the list would draw all of its rows. */
const MAX_HEIGHT = 448

/** What a picker holds: a search field above a list that takes the room there is. */
export function SelectorPanel({
  search,
  filters,
  selectionBar,
  bottomActions = [],
  listHeight,
  children,
}: SelectorPanelProps) {
  const { t } = useTranslation()
  return (
    <>
      {search && (
        <SearchInput
          {...search.inputProps}
          size="sm"
          value={search.value}
          placeholder={search.placeholder}
          aria-label={search.placeholder}
          clearLabel={t('common.clear')}
          onClear={() => search.onChange('')}
          onChange={(event) => search.onChange(event.target.value)}
        />
      )}
      {filters}
      {selectionBar}
      <div className="flex min-h-0 shrink! flex-col" style={{ height: Math.min(listHeight, MAX_HEIGHT) }}>
        {children}
      </div>
      {bottomActions.length > 0 && (
        <div className="flex flex-col border-t pt-1.5">
          {bottomActions.map((action) => (
            <BottomAction key={action.label} {...action} />
          ))}
        </div>
      )}
    </>
  )
}

function BottomAction({ type, selected = false, disabled, icon, label, onClick }: SelectorBottomAction) {
  return (
    <button
      type="button"
      aria-pressed={type === 'selectable' ? selected : undefined}
      disabled={disabled}
      className="relative flex h-8 items-center gap-2 rounded-md px-2 text-sm hover:bg-accent disabled:opacity-50 aria-pressed:bg-accent [&_svg]:mx-0.75 [&_svg]:size-4 [&_svg]:text-icon"
      onClick={onClick}
    >
      {type === 'selectable' && selected && <SelectedBar />}
      {icon}
      <span className="min-w-0 truncate">{label}</span>
    </button>
  )
}

/** Marks the chosen one of several rows. */
export const SelectedBar = () => (
  <span aria-hidden className="absolute inset-y-2 left-0 w-0.5 rounded-full bg-primary" />
)
