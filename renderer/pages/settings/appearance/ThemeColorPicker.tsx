import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, Input } from '@renderer/components/kit'

import { normalizeHexColor } from './normalizeHexColor'

/** Of those that are offered. */
const NAMES: Record<string, string> = {
  '#2563EB': 'blue',
  '#0F766E': 'teal',
  '#7C3AED': 'violet',
  '#DB2777': 'pink',
  '#EA580C': 'orange',
  '#334155': 'slate',
}

interface ThemeColorPickerProps {
  value: string
  presets: readonly string[]
  /** Is given colours as "#AABBCC". */
  onChange: (color: string) => void
  ariaLabel: string
  className?: string
}

/** A colour: one of a few, any from the system's dialog, or typed. */
export function ThemeColorPicker({ value, presets, onChange, ariaLabel, className }: ThemeColorPickerProps) {
  const { t } = useTranslation()
  const current = normalizeHexColor(value) ?? '#000000'
  /** What is being typed; absent: the colour itself. */
  const [draft, setDraft] = useState<string>()

  const pick = (text: string) => {
    setDraft(undefined)
    const color = normalizeHexColor(text)
    if (color) onChange(color)
  }
  const commit = () => {
    setDraft(undefined)
    const color = normalizeHexColor(draft ?? current)
    if (color && color !== current) onChange(color)
  }
  return (
    <div className={cn('flex flex-wrap items-center justify-end gap-2', className)}>
      {presets.map((preset) => (
        <button
          key={preset}
          type="button"
          aria-label={normalizeHexColor(preset)}
          title={NAMES[preset] && t(`settings.theme.colors.${NAMES[preset]}`)}
          aria-pressed={normalizeHexColor(preset) === current}
          className="size-5 rounded-full ring-offset-2 ring-offset-card aria-pressed:ring-2 aria-pressed:ring-ring"
          style={{ background: preset }}
          onClick={() => pick(preset)}
        />
      ))}
      <input
        type="color"
        aria-label={ariaLabel}
        value={current.toLowerCase()}
        className={cn(
          'ml-1 size-8 shrink-0 cursor-pointer rounded-md border border-input bg-field p-1',
          '[&::-webkit-color-swatch-wrapper]:p-0 [&::-webkit-color-swatch]:rounded-sm [&::-webkit-color-swatch]:border-0',
        )}
        onChange={(event) => pick(event.target.value)}
      />
      <Input
        aria-label={ariaLabel}
        value={draft ?? current}
        spellCheck={false}
        className="h-8 w-24 font-mono text-sm uppercase"
        onChange={(event) => setDraft(event.target.value)}
        onBlur={commit}
        onKeyDown={(event) => event.key === 'Enter' && commit()}
      />
    </div>
  )
}
