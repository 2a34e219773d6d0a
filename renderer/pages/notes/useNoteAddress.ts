import { useRouter } from '@tanstack/react-router'
import { useEffect, useRef } from 'react'

import type { RouteSearch } from '@renderer/shell/tabs/routes'
import { useRouteSearch, useTabNavigate } from '@renderer/shell/tabs/useRoute'
import { useWindowFrame } from '@renderer/shell/window/WindowFrame'

import { findNode } from './noteNodes'
import { useNotesActions, useNotesPage } from './useNotesPage'

const readNotePath = ({ note }: RouteSearch) => (typeof note === 'string' ? note : undefined)

/** The tab's address names the open note, so that it is there again after a restart. */
export function useNoteAddress(): void {
  const { nodes, isLoading, openPath: path } = useNotesPage()
  const { select, awaitText } = useNotesActions()
  const isAlone = useWindowFrame().mode === 'window'
  const { history } = useRouter()
  const told = useRouteSearch(readNotePath)
  const navigate = useTabNavigate()
  const shown = useRef<string>(undefined)
  useEffect(() => {
    if (isLoading) return
    // The router tells of an address later, and by then the note may have got another name.
    const addressed = new URLSearchParams(history.location.search).get('note') ?? undefined
    if (path === addressed) {
      shown.current = path
      return
    }
    // The note that is open stays the same: somebody has changed the address.
    const wanted = path === shown.current && addressed ? findNode(nodes, addressed) : undefined
    // A note that has just been moved may not be in the list yet.
    if (!path && !shown.current && addressed && !wanted) return
    shown.current = path
    if (wanted?.type === 'file') {
      select(wanted)
      // Who gives a note a window of its own writes on there.
      if (isAlone) awaitText()
    } else navigate(`/app/notes${path ? `?${new URLSearchParams({ note: path })}` : ''}`, { replace: true })
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- only these ask for a change.
  }, [path, told, isLoading, nodes])
}
