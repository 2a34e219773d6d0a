import type { WebviewState } from '@shared/ipc/webview'
import { useEffect, useEffectEvent, useState } from 'react'

import { cn } from '@renderer/components/kit'
import { webviews } from '@renderer/hooks/miniApps'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('WebviewContainer')

/** It can do what a site does in a browser, and nothing with the page around it. */
const SANDBOX =
  'allow-scripts allow-same-origin allow-forms allow-popups allow-popups-to-escape-sandbox allow-modals allow-downloads'

interface WebviewContainerProps {
  appid: string
  /** Where it begins. The site goes its own way from there, so a new address of a living view changes nothing. */
  url: string
  title?: string
  onLoad?: (appid: string) => void
  onNavigate?: (appid: string, url: string) => void
  className?: string
}

/** A foreign site, whole and at work as long as this is there, seen or not. */
export function WebviewContainer({
  appid,
  url,
  title,
  onLoad,
  onNavigate,
  className,
}: WebviewContainerProps) {
  const [address, setAddress] = useState<string>()
  const [attempt, setAttempt] = useState(0)

  const follow = useEffectEvent(({ webviewId, ...state }: WebviewState & { webviewId: string }) => {
    const before = webviews.get(appid)
    if (before?.id !== webviewId) return
    webviews.set(appid, { id: webviewId, ...state })
    if (before.url !== state.url) onNavigate?.(appid, state.url)
    if (before.isLoading && !state.isLoading) onLoad?.(appid)
  })
  const getUrl = useEffectEvent(() => url)
  useEffect(() => {
    let isThere = true
    const stop = ipcApi.on('webview.changed', (state) => follow(state))
    const begin = getUrl()
    const state = { url: begin, title: '', canGoBack: false, canGoForward: false, hasFailed: false }
    ipcApi.request('webview.open', { url: begin }).then(
      (opened) => {
        if (!isThere) return
        const id = opened?.webviewId ?? ''
        webviews.set(appid, { ...state, id, isLoading: opened !== null, needsWindow: !opened })
        setAddress(opened?.address)
      },
      (error: unknown) => {
        logger.error('A site could not be shown', error)
        if (!isThere) return
        const retry = () => setAttempt((count) => count + 1)
        webviews.set(appid, { ...state, id: '', isLoading: false, hasFailed: true, retry })
      },
    )
    return () => {
      isThere = false
      stop()
      webviews.set(appid, undefined)
    }
  }, [appid, attempt])

  if (!address) return null
  return (
    <iframe
      src={address}
      title={title}
      sandbox={SANDBOX}
      allow="clipboard-write; fullscreen"
      className={cn('size-full border-0 bg-white', className)}
    />
  )
}
