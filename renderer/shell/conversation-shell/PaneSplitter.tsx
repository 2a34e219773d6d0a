import type { KeyboardEvent, PointerEvent } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'

interface PaneSplitterProps {
  /** The edge of the pane that is moved. */
  edge: 'left' | 'right'
  width: number
  min: number
  max: number
  isResizing: boolean
  /** May ask for more or less than the bounds allow. */
  onResize: (width: number) => void
  onPointerDown: (event: PointerEvent) => void
}

const KEYBOARD_STEP = 16

/** The strip on which a pane is taken, by keyboard as well; it shows itself under the pointer. */
export function PaneSplitter({
  edge,
  width,
  min,
  max,
  isResizing,
  onResize,
  onPointerDown,
}: PaneSplitterProps) {
  const { t } = useTranslation()
  const step = edge === 'right' ? KEYBOARD_STEP : -KEYBOARD_STEP
  const wanted: Record<string, number> = {
    ArrowRight: width + step,
    ArrowLeft: width - step,
    Home: min,
    End: max,
  }
  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={Math.round(width)}
      aria-label={t('common.resize_panel')}
      tabIndex={0}
      data-resizing={isResizing || undefined}
      className={cn(
        'absolute inset-y-0 z-10 w-2 cursor-col-resize outline-none after:absolute after:inset-y-0 after:left-1/2 after:w-0.5',
        'after:-translate-x-1/2 after:transition-colors hover:after:bg-input focus-visible:after:bg-ring data-resizing:after:bg-ring',
        edge === 'right' ? '-right-1' : '-left-1',
      )}
      onPointerDown={onPointerDown}
      onKeyDown={(event: KeyboardEvent) => {
        const next = wanted[event.key]
        if (next === undefined) return
        event.preventDefault()
        onResize(next)
      }}
    />
  )
}
