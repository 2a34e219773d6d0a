import { CheckIcon, ChevronDownIcon } from 'lucide-react'
import { isValidElement, type ReactNode, useState } from 'react'

import { labelled } from '@renderer/i18n/formats'

import { Button, type ButtonProps } from '../button/Button'
import { cn } from '../classes'
import { walkByArrows } from '../listKeys'
import { rowLook } from '../looks'
import { UiDataSlot } from '../uiProps'
import { Popover, PopoverContent, PopoverTrigger } from './Popover'

interface SelectorOption<Value extends string | number = string | number> {
  label: ReactNode
  value: Value
}

const placements = {
  topLeft: { side: 'top', align: 'start' },
  topCenter: { side: 'top', align: 'center' },
  topRight: { side: 'top', align: 'end' },
  bottomLeft: { side: 'bottom', align: 'start' },
  bottomCenter: { side: 'bottom', align: 'center' },
  bottomRight: { side: 'bottom', align: 'end' },
  top: { side: 'top', align: 'center' },
  bottom: { side: 'bottom', align: 'center' },
} as const

interface SelectorProps<Value extends string | number> extends Omit<
  ButtonProps,
  'value' | 'size' | 'onChange'
> {
  options: readonly SelectorOption<Value>[]
  value?: Value | null
  onChange: (value: Value) => void
  /** Text size in pixels. */
  size?: number
  placement?: keyof typeof placements
}

/** The number 1 and the text "1" name the same option. */
const isSameValue = (a: unknown, b: unknown) => a === b || String(a) === String(b)

/** The text of a label, without parts that are hidden from screen readers, such as icons. */
export function getNodeText(node: ReactNode): string {
  if (typeof node === 'string' || typeof node === 'number') return String(node)
  if (Array.isArray(node)) return node.map(getNodeText).join('')
  if (!isValidElement<{ 'aria-hidden'?: boolean | 'true'; children?: ReactNode }>(node)) return ''
  return node.props['aria-hidden'] ? '' : getNodeText(node.props.children)
}

/** A select field that is small enough for a line of text. */
export function Selector<Value extends string | number>({
  options,
  value,
  onChange,
  size = 14,
  placement = 'bottomRight',
  className,
  style,
  'aria-label': label,
  ...rest
}: SelectorProps<Value>) {
  const [open, setOpen] = useState(false)
  const chosen = options.find((option) => isSameValue(option.value, value))
  const text = getNodeText(chosen?.label)
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <UiDataSlot>
          <Button
            data-ui="ui.selector"
            type="button"
            variant="ghost"
            size="sm"
            aria-haspopup="listbox"
            title={text}
            aria-label={label && labelled(label, text)}
            className={cn('max-w-full gap-1 px-2 font-normal', className)}
            style={{ fontSize: size, ...style }}
            {...rest}
          >
            <span className="truncate">{chosen?.label}</span>
            <ChevronDownIcon size={size} aria-hidden className="opacity-50" />
          </Button>
        </UiDataSlot>
      </PopoverTrigger>
      <PopoverContent
        {...placements[placement]}
        aria-label={label ?? text}
        className="w-auto min-w-(--radix-popover-trigger-width) p-1"
        onOpenAutoFocus={(event) => {
          const list = event.currentTarget as HTMLElement
          const first =
            list.querySelector<HTMLElement>('[aria-selected=true]') ?? list.querySelector('button')
          if (!first) return
          event.preventDefault()
          first.focus()
        }}
      >
        <div
          role="listbox"
          aria-label={label ?? text}
          className="flex max-h-72 flex-col overflow-y-auto"
          onKeyDown={(event) => walkByArrows(event, '[role=option]')}
        >
          {options.map((option) => (
            <button
              key={option.value}
              type="button"
              role="option"
              aria-selected={option === chosen}
              className={cn(
                rowLook,
                'shrink-0 pr-8 text-left hover:bg-accent aria-selected:bg-selected aria-selected:text-primary',
              )}
              onClick={() => {
                setOpen(false)
                if (option !== chosen) onChange(option.value)
              }}
            >
              {option.label}
              {option === chosen && <CheckIcon size={16} aria-hidden className="absolute right-2" />}
            </button>
          ))}
        </div>
      </PopoverContent>
    </Popover>
  )
}
