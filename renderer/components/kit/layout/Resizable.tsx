import { clamp } from '@shared/utils/clamp'
import { GripVerticalIcon } from 'lucide-react'
import {
  type ComponentProps,
  createContext,
  type KeyboardEvent,
  useContext,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'

import { cn } from '../classes'
import { useResizeDrag } from '../hooks/useResizeDrag'
import { mergeUiProps } from '../uiProps'

/** Sizes in percent of the group, keyed by panel id. */
export type PanelSizes = Readonly<Record<string, number>>

interface GroupState {
  isVertical: boolean
  sizes: PanelSizes
  change: (sizes: PanelSizes) => void
}

const GroupContext = createContext<GroupState | null>(null)

function useGroup(): GroupState {
  const group = useContext(GroupContext)
  if (!group) throw new Error('A resizable panel stands in a ResizablePanelGroup')
  return group
}

interface ResizablePanelGroupProps extends ComponentProps<'div'> {
  direction?: 'horizontal' | 'vertical'
  /** Called with all sizes after each change, for callers that store them. */
  onLayoutChange?: (sizes: PanelSizes) => void
}

/**
 * Resizable panels side by side, with handles between them:
 *
 *     <ResizablePanelGroup onLayoutChange={keep}>
 *       <ResizablePanel id="code" defaultSize={40} minSize={25}>…</ResizablePanel>
 *       <ResizableHandle aria-label="Width of the code" />
 *       <ResizablePanel id="preview" defaultSize={60} minSize={25}>…</ResizablePanel>
 *     </ResizablePanelGroup>
 */
export function ResizablePanelGroup({
  direction = 'horizontal',
  onLayoutChange,
  className,
  ...rest
}: ResizablePanelGroupProps) {
  const [sizes, setSizes] = useState<PanelSizes>({})
  const isVertical = direction === 'vertical'
  const change = (changed: PanelSizes) => {
    const next = { ...sizes, ...changed }
    setSizes(next)
    onLayoutChange?.(next)
  }
  return (
    <GroupContext value={{ isVertical, sizes, change }}>
      <div
        className={cn('flex size-full min-h-0 min-w-0', isVertical && 'flex-col', className)}
        {...mergeUiProps(rest, 'part:resizable-panel-group')}
      />
    </GroupContext>
  )
}

interface ResizablePanelProps extends ComponentProps<'div'> {
  id: string
  /** Initial size in percent of the group; the sizes of all its panels add up to 100. */
  defaultSize: number
  minSize?: number
}

export function ResizablePanel({
  id,
  defaultSize,
  minSize = 10,
  className,
  style,
  ...rest
}: ResizablePanelProps) {
  const { sizes } = useGroup()
  const size = sizes[id] ?? defaultSize
  return (
    <div
      data-panel={id}
      data-size={size}
      data-min-size={minSize}
      className={cn('min-h-0 min-w-0 overflow-hidden', className)}
      {...mergeUiProps(rest, 'part:resizable-panel')}
      style={{ flex: `${size} 1 0`, ...style }}
    />
  )
}

const STEP = 5

/** Resizes the two panels beside it, by dragging or with the arrow keys. */
export function ResizableHandle({ className, ...rest }: ComponentProps<'div'> & { 'aria-label': string }) {
  const { isVertical, sizes, change } = useGroup()
  const handle = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const before = handle.current?.previousElementSibling as HTMLElement | null
    if (before) handle.current!.ariaValueNow = `${Math.round(numberOf(before, 'size'))}`
  }, [sizes])

  const moveTo = (findSize: (before: HTMLElement, after: HTMLElement) => number) => {
    const before = handle.current?.previousElementSibling as HTMLElement | null
    const after = handle.current?.nextElementSibling as HTMLElement | null
    if (!before || !after) return
    const both = numberOf(before, 'size') + numberOf(after, 'size')
    const size = clamp(
      findSize(before, after),
      numberOf(before, 'minSize'),
      both - numberOf(after, 'minSize'),
    )
    change({ [before.dataset['panel']!]: size, [after.dataset['panel']!]: both - size })
  }
  const { isResizing, startResizing } = useResizeDrag({
    cursor: isVertical ? 'row-resize' : 'col-resize',
    onMove: ({ clientX, clientY }) =>
      moveTo((before, after) => {
        const [start, end] = [before.getBoundingClientRect(), after.getBoundingClientRect()]
        const both = numberOf(before, 'size') + numberOf(after, 'size')
        return isVertical
          ? (both * (clientY - start.top)) / (end.bottom - start.top)
          : (both * (clientX - start.left)) / (end.right - start.left)
      }),
  })
  const onKeyDown = (event: KeyboardEvent) => {
    const [less, more] = isVertical ? ['ArrowUp', 'ArrowDown'] : ['ArrowLeft', 'ArrowRight']
    if (event.key !== less && event.key !== more) return
    event.preventDefault()
    moveTo((before) => numberOf(before, 'size') + (event.key === more ? STEP : -STEP))
  }
  return (
    <div
      ref={handle}
      role="separator"
      tabIndex={0}
      aria-orientation={isVertical ? 'horizontal' : 'vertical'}
      data-resizing={isResizing || undefined}
      className={cn(
        'group/handle relative z-1 flex shrink-0 items-center justify-center bg-border outline-none',
        'focus-visible:bg-ring data-resizing:bg-ring',
        isVertical
          ? 'h-px cursor-row-resize before:absolute before:inset-x-0 before:-inset-y-1.5'
          : 'w-px cursor-col-resize before:absolute before:inset-y-0 before:-inset-x-1.5',
        className,
      )}
      {...mergeUiProps(rest, 'part:resizable-handle')}
      onPointerDown={startResizing}
      onKeyDown={onKeyDown}
    >
      <span
        className={cn(
          'z-1 flex h-5 w-3 items-center justify-center rounded-sm border bg-card text-icon',
          isVertical && 'rotate-90',
        )}
      >
        <GripVerticalIcon size={10} aria-hidden />
      </span>
    </div>
  )
}

const numberOf = (panel: HTMLElement, name: 'size' | 'minSize'): number => Number(panel.dataset[name])
