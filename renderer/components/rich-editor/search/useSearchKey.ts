import { useEffect } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

import { isMac, readCommandKey } from '../../kit'

/** Ctrl+F or Cmd+F, wherever on the page the keyboard is: who has opened a note from the list is still there. */
export function useSearchKey(search: () => void): void {
  const latest = useLatest(search)
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      const isCommand = (isMac ? event.metaKey : event.ctrlKey) && !event.shiftKey && !event.altKey
      if (event.defaultPrevented || !isCommand || readCommandKey(event) !== 'f') return
      if ((event.target as Element).closest?.('[role=dialog]')) return
      event.preventDefault()
      latest.current()
    }
    window.addEventListener('keydown', listen)
    return () => window.removeEventListener('keydown', listen)
  }, [latest])
}
