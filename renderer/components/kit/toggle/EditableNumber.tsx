import { type ComponentProps, type KeyboardEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { formatDecimal } from '@renderer/i18n/formats'

import { cn } from '../classes'
import { fieldLook } from '../looks'

interface NumberBounds {
  precision?: number
  min?: number
  max?: number
}

/** Parses a typed number within bounds; null if the text is empty, incomplete or no number. */
export function normalizeNumber(text: string, bounds: NumberBounds): number | null {
  const trimmed = text.normalize('NFKC').trim()
  const read = Number(toPlainDigits(trimmed, bounds.precision))
  return trimmed === '' || !Number.isFinite(read) ? null : fit(read, bounds)
}

function fit(number: number, { precision, min, max }: NumberBounds): number {
  const clamped = Math.min(Math.max(number, min ?? -Infinity), max ?? Infinity)
  return precision === undefined ? clamped : roundTo(clamped, precision)
}

/** The decimal separator in the language of the program. */
const decimalPoint = () => formatDecimal(0.5, 1).charAt(1)

/** Matches a number with thousands separators, and decimals after a different separator. */
const GROUPED = /^(-?[1-9]\d{0,2}([.,'’\s])\d{3}(?:\2\d{3})*)(?:(?!\2)[.,](\d*))?$/

/**
 * Converts a typed number to the form that `Number` reads. Half of the world writes "0,5" for "0.5", and "1.250,5" for
 * "1,250.5".
 */
function toPlainDigits(text: string, precision?: number): string {
  const [, whole, sign = '', part] = GROUPED.exec(text) ?? []
  // A single separator is ambiguous: "4.096" is more than four thousand in German, and less than five in English.
  const isPoint = (sign === '.' || sign === decimalPoint()) && whole?.split(sign).length === 2
  if (!whole || (isPoint && part === undefined && precision !== 0)) return text.replace(',', '.')
  return `${whole.replaceAll(/[^\d-]/g, '')}.${part ?? ''}`
}

/** Rounds a number by its decimal notation: 1.005 to two decimals is 1.01, though its binary form lies just below. */
function roundTo(value: number, decimals: number): number {
  const rounded = Math.round(Number(`${value}e${decimals}`))
  return Number.isNaN(rounded) ? Number(value.toFixed(decimals)) : Number(`${rounded}e-${decimals}`)
}

export function toInputValue(value: number | null | undefined, precision?: number): string {
  if (value === null || value === undefined) return ''
  return precision === undefined ? String(value) : value.toFixed(precision)
}

const sizes = {
  small: 'h-8 px-2.5 text-[14px]',
  middle: 'h-9 px-3 text-[14px]',
  large: 'h-10 px-3 text-[16px]',
}
const alignments = { start: 'text-left', center: 'text-center', end: 'text-right' }

export interface EditableNumberProps
  extends
    NumberBounds,
    Pick<
      ComponentProps<'input'>,
      'id' | 'placeholder' | 'disabled' | 'className' | 'aria-label' | 'aria-describedby' | 'aria-invalid'
    > {
  value?: number | null
  onChange?: (value: number | null) => void
  onBlur?: () => void
  step?: number
  suffix?: string
  align?: keyof typeof alignments
  /** Reports the number only when the field is left or Enter is pressed. */
  changeOnBlur?: boolean
  size?: keyof typeof sizes
}

/** A number field with bounds. The arrow keys change the number by a step. */
export function EditableNumber({
  value = null,
  onChange,
  onBlur,
  min,
  max,
  step = 1,
  precision,
  suffix,
  align = 'start',
  changeOnBlur = false,
  size = 'middle',
  className,
  ...rest
}: EditableNumberProps) {
  const bounds = { precision, min, max }
  // Rerenders when the language changes, which may have another decimal separator.
  useTranslation()
  const write = (number: number | null) => toInputValue(number, precision).replace('.', decimalPoint())
  // What is being typed, which need not be a number yet.
  const [draft, setDraft] = useState<string | null>(null)

  const report = (text: string) => {
    const next = normalizeNumber(text, bounds)
    // A text that is no number changes nothing; an emptied field gives null.
    const isReadable = next !== null || text.trim() === ''
    if (isReadable && next !== value) onChange?.(next)
  }

  const enter = (text: string) => {
    setDraft(text)
    if (!changeOnBlur) report(text)
  }

  const commit = () => {
    if (draft === null) return
    setDraft(null)
    report(draft)
  }

  const moveBy = (steps: number) => {
    const from = (draft === null ? value : normalizeNumber(draft, bounds)) ?? 0
    // Without this, steps of 0.1 would add up to 0.30000000000000004.
    const next = Number((from + steps * step).toPrecision(12))
    enter(write(fit(next, bounds)))
  }

  const handleKey = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter') commit()
    if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return
    event.preventDefault()
    moveBy(event.key === 'ArrowUp' ? 1 : -1)
  }

  return (
    <span data-ui="ui.editable-number" className={cn('relative inline-flex w-28', className)}>
      <input
        {...rest}
        type="text"
        role="spinbutton"
        aria-valuenow={value ?? undefined}
        aria-valuemin={min}
        aria-valuemax={max}
        inputMode={precision === 0 ? 'numeric' : 'decimal'}
        autoComplete="off"
        className={cn(fieldLook, 'w-full min-w-0 tabular-nums', sizes[size], alignments[align])}
        style={suffix ? { paddingRight: `calc(${suffix.length}ch + 1.25rem)` } : undefined}
        value={draft ?? write(value)}
        onChange={(event) => enter(event.target.value)}
        onKeyDown={handleKey}
        onBlur={() => {
          commit()
          onBlur?.()
        }}
      />
      {suffix && (
        <span className="pointer-events-none absolute inset-y-0 right-2.5 flex items-center text-sm text-muted-foreground">
          {suffix}
        </span>
      )}
    </span>
  )
}
