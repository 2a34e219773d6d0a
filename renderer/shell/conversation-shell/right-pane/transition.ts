export type PaneMode = 'closed' | 'docked' | 'maximized'
type PanePhase =
  | PaneMode
  | 'opening-docked'
  | 'closing-docked'
  | 'maximizing'
  | 'minimizing'
  | 'closing-maximized'

export interface PaneState {
  phase: PanePhase
  /** The conversation leaves room for the docked pane. */
  reservesDockedSpace: boolean
}

interface PaneLook {
  clipPath: string
  opacity: number
}

export interface PaneTransition {
  /** Absent: from wherever the pane is. */
  from?: PaneLook
  to: PaneLook
  running: PaneState
  settled: PaneState
  mode: PaneMode
}

export const CLIP_COLLAPSED = 'inset(0px 0px 0px 100%)'
export const CLIP_REVEALED = 'inset(0px 0px 0px 0px)'

const isClosed = (phase: PanePhase) => phase === 'closed' || phase.startsWith('closing-')
export const isFullWidth = (phase: PanePhase): boolean =>
  ['maximizing', 'maximized', 'minimizing', 'closing-maximized'].includes(phase)

/** How the pane gets into a mode from where it is; null when it is there or on its way. */
export function planRightPaneTransition(
  phase: PanePhase,
  mode: PaneMode,
  dockedClip: string,
): PaneTransition | null {
  if (phase === mode || (mode === 'closed' && isClosed(phase))) return null
  if (mode === 'closed') {
    return {
      to: { clipPath: CLIP_COLLAPSED, opacity: 0 },
      running: {
        phase: isFullWidth(phase) ? 'closing-maximized' : 'closing-docked',
        reservesDockedSpace: false,
      },
      settled: { phase: 'closed', reservesDockedSpace: false },
      mode,
    }
  }
  if (mode === 'docked') {
    const shrinks = isFullWidth(phase) && !isClosed(phase)
    return {
      to: { clipPath: shrinks ? dockedClip : CLIP_REVEALED, opacity: 1 },
      running: { phase: shrinks ? 'minimizing' : 'opening-docked', reservesDockedSpace: true },
      settled: { phase: 'docked', reservesDockedSpace: true },
      mode,
    }
  }
  const grows = !isFullWidth(phase) || isClosed(phase)
  return {
    from: grows ? { clipPath: isClosed(phase) ? CLIP_COLLAPSED : dockedClip, opacity: 1 } : undefined,
    to: { clipPath: CLIP_REVEALED, opacity: 1 },
    running: { phase: 'maximizing', reservesDockedSpace: !isClosed(phase) },
    settled: { phase: 'maximized', reservesDockedSpace: false },
    mode,
  }
}
