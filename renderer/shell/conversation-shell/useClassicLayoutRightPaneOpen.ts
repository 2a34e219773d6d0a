import { usePersistCache } from '@renderer/hooks/useCache'

interface ClassicLayout {
  /** The conversations stand in the right pane. */
  enabled: boolean
  defaultOpen: boolean
}

/** Whether the right pane is open in the layout that has the conversations there; kept for each page. */
export function useClassicLayoutRightPaneOpen(
  surface: 'chat' | 'agent',
  { enabled, defaultOpen }: ClassicLayout,
): [isOpen: boolean, setOpen: (isOpen: boolean, options?: { force?: boolean }) => void] {
  const [overrides, setOverrides] = usePersistCache('ui.right_pane.open')
  const setOpen = (isOpen: boolean, { force = false } = {}) => {
    if (enabled || force) setOverrides((current) => ({ ...current, [surface]: isOpen }))
  }
  return [enabled && (overrides[surface] ?? defaultOpen), setOpen]
}
