import { Tooltip as Primitive } from 'radix-ui'
import {
  type ComponentProps,
  type MouseEvent,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
  createContext,
  useCallback,
  useContext,
  useEffect,
  useRef,
  useState,
} from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

import { cn } from '../classes'
import { layers, useLayer, usePortalContainer } from '../layers'
import { mergeUiProps, UiDataSlot } from '../uiProps'

type Side = 'top' | 'bottom' | 'left' | 'right'

export type TooltipPlacement = Side | `${Side}-start` | `${Side}-end` | 'bottomRight'

function parsePlacement(placement: string): { side: Side; align: 'start' | 'center' | 'end' } {
  if (placement === 'bottomRight') return { side: 'bottom', align: 'end' }
  const [, side, align] = /^(top|bottom|left|right)(?:-(start|end))?$/.exec(placement) ?? []
  return { side: (side ?? 'top') as Side, align: (align ?? 'center') as 'start' | 'center' | 'end' }
}

const CloseContext = createContext(() => {})

/**
 * Trigger that corrects Radix in two cases. On blur it also closes a tooltip that has yet to open, since the focus may
 * only have passed by. And a pointer that rests where it has clicked opens none: Radix takes it for a new one after the
 * window of an input method was above it, and the tooltip would cover what is typed.
 */
function TooltipTrigger({
  onBlur,
  onPointerDown,
  onPointerMove,
  onPointerLeave,
  ...rest
}: ComponentProps<typeof Primitive.Trigger>) {
  const close = useContext(CloseContext)
  const clickedAt = useRef<string>(undefined)
  return (
    <Primitive.Trigger
      {...rest}
      onBlur={(event) => {
        onBlur?.(event)
        close()
      }}
      onPointerDown={(event) => {
        onPointerDown?.(event)
        clickedAt.current = placeOf(event)
      }}
      onPointerMove={(event) => {
        onPointerMove?.(event)
        if (clickedAt.current === placeOf(event)) event.preventDefault()
        else clickedAt.current = undefined
      }}
      onPointerLeave={(event) => {
        onPointerLeave?.(event)
        if (event.relatedTarget instanceof Node) clickedAt.current = undefined
      }}
    />
  )
}

const placeOf = ({ screenX, screenY }: PointerEvent) => `${screenX} ${screenY}`

/** Closes the tooltip when the pointer leaves the window; Radix would wait for its next move. */
function TooltipRoot({ open: givenOpen, onOpenChange, ...rest }: ComponentProps<typeof Primitive.Root>) {
  const [ownOpen, setOwnOpen] = useState(false)
  const open = givenOpen ?? ownOpen
  // Radix doesn't report when the pointer leaves a tooltip that is kept closed.
  if (givenOpen === false && ownOpen) setOwnOpen(false)
  const change = (next: boolean) => {
    setOwnOpen(next)
    onOpenChange?.(next)
  }
  const latestChange = useLatest(change)
  const close = useCallback(() => latestChange.current(false), [latestChange])
  useEffect(() => {
    if (!open) return
    const page = document.documentElement
    page.addEventListener('mouseleave', close)
    return () => page.removeEventListener('mouseleave', close)
  }, [open, close])
  return (
    <CloseContext value={close}>
      <Primitive.Root {...rest} open={open} onOpenChange={change} />
    </CloseContext>
  )
}

interface TooltipContentProps extends ComponentProps<typeof Primitive.Content> {
  showArrow?: boolean
  portalContainer?: HTMLElement | null
}

export function TooltipContent({
  sideOffset = 0,
  showArrow = true,
  portalContainer,
  className,
  style,
  children,
  ...rest
}: TooltipContentProps) {
  const provided = usePortalContainer()
  const level = useLayer(layers.tooltip)
  return (
    <Primitive.Portal container={portalContainer ?? provided ?? undefined}>
      <Primitive.Content
        data-slot="tooltip-content"
        sideOffset={sideOffset}
        collisionPadding={8}
        arrowPadding={8}
        className={cn(
          'group/tooltip panel-motion w-fit max-w-72 origin-(--radix-tooltip-content-transform-origin) rounded-md bg-solid px-2 py-1',
          'text-xs text-pretty wrap-anywhere text-solid-foreground shadow-md select-none',
          className,
        )}
        {...mergeUiProps(rest, 'part:tooltip-content')}
        style={{ zIndex: level, ...style }}
      >
        {children}
        {showArrow && <Primitive.Arrow width={12} height={6} className="fill-solid" />}
      </Primitive.Content>
    </Primitive.Portal>
  )
}

export interface TooltipProps {
  children?: ReactNode
  content?: ReactNode
  /** Text of the tooltip when there is no `content`. */
  title?: ReactNode
  placement?: TooltipPlacement
  /** Delay in milliseconds before the tooltip opens. */
  delay?: number
  sideOffset?: number
  showArrow?: boolean
  /** Makes the element around the children as wide as its parent. */
  fullWidthTrigger?: boolean
  classNames?: { placeholder?: string; content?: string }
  className?: string
  isDisabled?: boolean
  isOpen?: boolean | null
  onOpenChange?: (open: boolean) => void
  onClick?: (event: MouseEvent<HTMLElement>) => void
  portalContainer?: HTMLElement | null
}

/** A short text that shows while the wrapped content is hovered or focused. */
export function Tooltip({
  children,
  content,
  title,
  placement = 'top',
  delay = 0,
  sideOffset,
  showArrow,
  fullWidthTrigger = false,
  classNames,
  className,
  isDisabled = false,
  isOpen,
  onOpenChange,
  onClick,
  portalContainer,
}: TooltipProps) {
  const body = content ?? title
  const wrapper = (
    <span
      data-ui="ui.tooltip"
      className={cn(
        'relative z-10',
        fullWidthTrigger ? 'block w-full max-w-full min-w-0' : 'inline-block',
        classNames?.placeholder,
      )}
      onClick={onClick}
    >
      {children}
    </span>
  )
  if (isDisabled || body === undefined || body === null || body === '') return wrapper
  return (
    <Primitive.Provider delayDuration={delay}>
      <TooltipRoot delayDuration={delay} open={isOpen ?? undefined} onOpenChange={onOpenChange}>
        <TooltipTrigger asChild>
          <UiDataSlot>{wrapper}</UiDataSlot>
        </TooltipTrigger>
        <TooltipContent
          {...parsePlacement(placement)}
          sideOffset={sideOffset}
          showArrow={showArrow}
          portalContainer={portalContainer}
          className={cn(classNames?.content, className)}
        >
          {body}
        </TooltipContent>
      </TooltipRoot>
    </Primitive.Provider>
  )
}

interface NormalTooltipProps {
  content: ReactNode
  children: ReactElement<{ 'data-ui'?: string; 'aria-label'?: string }>
  side?: Side
  sideOffset?: number
  delayDuration?: number
  showArrow?: boolean
  contentProps?: Omit<TooltipContentProps, 'children' | 'side' | 'sideOffset' | 'showArrow'>
  triggerProps?: Omit<ComponentProps<typeof Primitive.Trigger>, 'asChild' | 'children'>
  open?: boolean
  onOpenChange?: (open: boolean) => void
  isDisabled?: boolean
}

/** A tooltip whose trigger is the child itself, without a wrapper element. */
export function NormalTooltip({
  content,
  children,
  side = 'top',
  sideOffset = 4,
  delayDuration = 0,
  showArrow,
  contentProps,
  triggerProps,
  open,
  onOpenChange,
  isDisabled = false,
}: NormalTooltipProps) {
  // Screen readers would read the same text again as a description.
  const isName = typeof content === 'string' && children.props['aria-label']?.includes(content)
  return (
    <Primitive.Provider delayDuration={delayDuration}>
      <TooltipRoot
        delayDuration={delayDuration}
        open={isDisabled ? false : open}
        onOpenChange={isDisabled ? undefined : onOpenChange}
      >
        <TooltipTrigger {...triggerProps} asChild>
          <UiDataSlot isDescribed={!isName}>{children}</UiDataSlot>
        </TooltipTrigger>
        <TooltipContent {...contentProps} side={side} sideOffset={sideOffset} showArrow={showArrow}>
          {content}
        </TooltipContent>
      </TooltipRoot>
    </Primitive.Provider>
  )
}
