import { clamp } from '@shared/utils/clamp'
import { Activity, type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react'

import { useCommandHandler } from '@renderer/command'
import { ErrorBoundaryCustomized } from '@renderer/components/error'
import { cn, keepKeyboardPlace, useResizeDrag } from '@renderer/components/kit'
import { usePersistCache } from '@renderer/hooks/useCache'

import { PaneSplitter } from '../PaneSplitter'
import { useElementWidth } from '../useElementWidth'
import { RightPanel } from './RightPanel'
import { useRightPanelActions, useRightPanelState } from './RightPanelProvider'
import {
  CLIP_COLLAPSED,
  CLIP_REVEALED,
  isFullWidth,
  type PaneMode,
  type PaneState,
  type PaneTransition,
  planRightPaneTransition,
} from './transition'

export const LEAST_RIGHT_PANE_WIDTH = 255
const WIDTH = { min: LEAST_RIGHT_PANE_WIDTH, max: 720 } as const
/** Dragged this far below its least width, the pane closes. */
const CLOSE_BELOW = WIDTH.min - 100
/** What a conversation needs beside it. */
const ROOM_FOR_CENTER = 360
const MOTION: KeyframeAnimationOptions = { duration: 180, easing: 'cubic-bezier(0.2, 0, 0, 1)' }

/** The width that the right pane has in every window. */
export function useRightPaneWidth(): [width: number, setWidth: (width: number) => void] {
  const [stored, store] = usePersistCache('ui.right_pane.width')
  const bound = (width: number) => clamp(width, WIDTH.min, WIDTH.max)
  return [bound(stored), (width) => store(bound(width))]
}

/** The place of the right pane in a conversation. It stands in the element that a maximized pane covers. */
export function RightPanelViewport({ children = <RightPanel /> }: { children?: ReactNode }) {
  const { presentationOpen, presentationMaximized } = useRightPanelState()
  const { close } = useRightPanelActions()
  useToggleCommand()

  const pane = useRef<HTMLElement>(null)
  const region = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    region.current = pane.current!.parentElement
  }, [])
  const regionWidth = useElementWidth(region)
  const [wanted, setWidth] = useRightPaneWidth()
  const width = Math.min(wanted, Math.max(WIDTH.min, (regionWidth ?? Infinity) - ROOM_FOR_CENTER))

  const mode = !presentationOpen ? 'closed' : presentationMaximized ? 'maximized' : 'docked'
  const { phase, reservesDockedSpace } = usePaneMotion(pane, mode, regionWidth ? regionWidth - width : 0)
  const { isResizing, startResizing } = useResizeDrag({
    onMove({ clientX }, stop) {
      const next = pane.current!.getBoundingClientRect().right - clientX
      if (next >= CLOSE_BELOW) return setWidth(next)
      stop()
      close()
    },
  })
  return (
    <>
      <div aria-hidden className="shrink-0" style={{ width: reservesDockedSpace ? width : 0 }} />
      <aside
        ref={pane}
        data-ui="chat.right-pane"
        data-phase={phase}
        inert={mode === 'closed'}
        className={cn(
          'absolute inset-y-0 right-0 z-10 bg-background',
          phase === 'closed' && 'invisible',
          phase !== 'maximized' && 'border-l',
        )}
        style={{ width: isFullWidth(phase) ? '100%' : width }}
      >
        <div data-ui="chat.right-pane-contents" className="size-full overflow-hidden">
          {/* Closed, a panel keeps what it holds, but follows nothing. */}
          <Activity mode={phase === 'closed' ? 'hidden' : 'visible'}>
            <ErrorBoundaryCustomized>{children}</ErrorBoundaryCustomized>
          </Activity>
        </div>
        {mode === 'docked' && (
          <PaneSplitter
            {...WIDTH}
            edge="left"
            width={width}
            isResizing={isResizing}
            onResize={setWidth}
            onPointerDown={startResizing}
          />
        )}
      </aside>
    </>
  )
}

function settledState(mode: PaneMode): PaneState {
  return { phase: mode, reservesDockedSpace: mode === 'docked' }
}

interface PaneMotion extends PaneState {
  mode: PaneMode
  plan?: PaneTransition
  wasClosed?: boolean
}

/** Brings the pane from mode to mode. It is laid out at the two ends; between them it is only clipped. */
function usePaneMotion(pane: RefObject<HTMLElement | null>, mode: PaneMode, dockedLeft: number): PaneState {
  const [motion, setMotion] = useState<PaneMotion>({ ...settledState(mode), mode })
  if (motion.mode !== mode) {
    const plan = planRightPaneTransition(motion.phase, mode, `inset(0px 0px 0px ${dockedLeft}px)`)
    setMotion({
      ...(plan ? { ...plan.running, plan, wasClosed: motion.phase === 'closed' } : motion),
      mode,
    })
  }

  const running = useRef<Animation>(null)
  const returnKeyboard = useRef<() => void>(undefined)
  const { plan, wasClosed } = motion
  useLayoutEffect(() => {
    if (!plan) {
      // What is settled looks so by itself.
      running.current?.cancel()
      return
    }
    const element = pane.current!
    const { activeElement } = document
    if (wasClosed) returnKeyboard.current = keepKeyboardPlace()
    if (plan.mode === 'closed' && element.contains(activeElement)) {
      const isByKeyboard = activeElement!.matches(':focus-visible')
      ;(activeElement as HTMLElement).blur()
      if (isByKeyboard) returnKeyboard.current?.()
    }

    const { clipPath, opacity } = getComputedStyle(element)
    const here = wasClosed
      ? { clipPath: CLIP_COLLAPSED, opacity: 0 }
      : { clipPath: clipPath === 'none' ? CLIP_REVEALED : clipPath, opacity: Number(opacity) }
    running.current?.cancel()
    const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
    const animation = element.animate([{ ...(plan.from ?? here) }, { ...plan.to }], {
      ...MOTION,
      ...(isCalm && { duration: 0 }),
      fill: 'forwards',
    })
    running.current = animation
    animation.onfinish = () => {
      if (running.current === animation) setMotion({ ...plan.settled, mode: plan.mode })
    }
  }, [plan, wasClosed, pane])
  return motion
}

function useToggleCommand(): void {
  const { presentationEnabled, presentationOpen, defaultPanelId, activePanelId } = useRightPanelState()
  const { canOpen, close, tryOpen } = useRightPanelActions()
  const next = [activePanelId, defaultPanelId].find((id) => id !== undefined && canOpen(id))
  useCommandHandler(
    'topic.sidebar.toggle',
    () => (presentationOpen ? close() : void tryOpen(next!, { userInitiated: true })),
    { enabled: presentationEnabled && next !== undefined },
  )
}
