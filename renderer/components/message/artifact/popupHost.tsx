import { createContext, lazy, type ReactNode, Suspense, use, useCallback, useMemo, useState } from 'react'

import {
  getCachedMessageUiState,
  updateCachedMessageUiState,
  useMessagePartsScopeId,
} from '@renderer/components/message-list'

const HtmlArtifactsPopup = lazy(() => import('./HtmlArtifactsPopup'))

export interface ArtifactSession {
  artifactId: string
  /** Only documents are run; everything else is shown as it stands. */
  kind: ArtifactKind
  html: string
  title: string
  /** Answers whether it is stored. */
  onSave?: (html: string) => Promise<boolean>
  editable: boolean
  /** Per cent. */
  zoom: number
}
export type ArtifactKind = 'document' | 'fragment'

interface PopupHost {
  /** The exact text that the user let run, by artifact. */
  approvedInteractiveHtmlById: ReadonlyMap<string, string>
  popupSession: ArtifactSession | null
  approveInteractiveHtml: (artifactId: string, html: string) => void
  openPopup: (session: ArtifactSession) => void
  /** An open popup follows its artifact; others are left alone. */
  syncPopup: (update: Omit<ArtifactSession, 'zoom'>) => void
  closePopup: () => void
}

const Context = createContext<PopupHost | undefined>(undefined)

export const useArtifactPopupHost = (): PopupHost | undefined => use(Context)

/** Holds the one open popup of the pages below, and what the user has let run. */
export function HtmlArtifactPopupHost({ children }: { children: ReactNode }) {
  // A long list takes down what is scrolled away: the page is there again when its reader comes back.
  const messageId = useMessagePartsScopeId() ?? ''
  const [approved, setApproved] = useState(
    () => (getCachedMessageUiState(messageId)['approvedPages'] ?? new Map()) as ReadonlyMap<string, string>,
  )
  const [session, setSession] = useState<ArtifactSession | null>(null)

  const approveInteractiveHtml = useCallback(
    (artifactId: string, html: string) => {
      const approvedPages = new Map(approved).set(artifactId, html)
      setApproved(approvedPages)
      if (messageId) updateCachedMessageUiState(messageId, { approvedPages })
    },
    [approved, messageId],
  )
  const syncPopup = useCallback<PopupHost['syncPopup']>(
    (update) =>
      setSession((open) => {
        if (open?.artifactId !== update.artifactId) return open
        const fields = Object.keys(update) as (keyof typeof update)[]
        return fields.every((field) => open[field] === update[field]) ? open : { ...open, ...update }
      }),
    [],
  )
  const host = useMemo<PopupHost>(
    () => ({
      approvedInteractiveHtmlById: approved,
      popupSession: session,
      approveInteractiveHtml,
      openPopup: setSession,
      syncPopup,
      closePopup: () => setSession(null),
    }),
    [approved, session, approveInteractiveHtml, syncPopup],
  )
  return (
    <Context value={host}>
      {children}
      {session && (
        <Suspense>
          <HtmlArtifactsPopup session={session} />
        </Suspense>
      )}
    </Context>
  )
}
