import type { KeyboardEvent } from 'react'

interface VerticalSplitter {
  width: number
  min: number
  max: number
  label: string
  /** May ask for more or less than the bounds allow. */
  onResize: (width: number) => void
  /** For a pane whose left edge is moved. */
  invert?: boolean
}

const KEYBOARD_STEP = 16

/** What makes the edge of a pane a separator that can be moved by keyboard, too. */
export function getVerticalSplitterProps({ width, min, max, label, onResize, invert }: VerticalSplitter) {
  const [grow, shrink] = invert ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft']
  const wanted: Record<string, number> = {
    [grow!]: width + KEYBOARD_STEP,
    [shrink!]: width - KEYBOARD_STEP,
    Home: min,
    End: max,
  }
  return {
    role: 'separator',
    'aria-orientation': 'vertical',
    'aria-valuemin': min,
    'aria-valuemax': max,
    'aria-valuenow': Math.round(width),
    'aria-label': label,
    tabIndex: 0,
    onKeyDown(event: KeyboardEvent) {
      const next = wanted[event.key]
      if (next === undefined) return
      event.preventDefault()
      onResize(next)
    },
  } as const
}

/** The strip on which a pane is taken; it shows itself under the pointer. */
export const splitterClass =
  'absolute inset-y-0 z-10 w-2 cursor-col-resize outline-none after:absolute after:inset-y-0 after:left-1/2 after:w-0.5 ' +
  'after:-translate-x-1/2 after:transition-colors hover:after:bg-input focus-visible:after:bg-ring data-resizing:after:bg-ring'
