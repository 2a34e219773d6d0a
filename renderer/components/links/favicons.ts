import { useSyncExternalStore } from 'react'

import { uuid } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'

const FAILED = 'favicon.failed.'
/** So long a site that has no icon isn't asked again. */
const MEMORY_MS = 24 * 60 * 60 * 1000

/** The icons that were fetched in this window, as "data:" addresses. */
const icons = new Map<string, string>()
const listeners = new Set<() => void>()
const running = new Set<string>()

export function useFavicon(hostname: string): string | undefined {
  return useSyncExternalStore(subscribe, () => icons.get(hostname))
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Asks the site for its icon, once. */
export async function loadFavicon(hostname: string): Promise<void> {
  const url = `https://${hostname}/favicon.ico`
  if (icons.has(hostname) || running.has(hostname) || isUrlFailedRecently(url)) return
  running.add(hostname)
  try {
    const { dataUrl } = await ipcApi.request('link_preview.fetch_image', { url, requestId: uuid() })
    if (!dataUrl) markUrlFailed(url)
    else {
      icons.set(hostname, dataUrl)
      for (const listener of listeners) listener()
    }
  } catch {
    // A letter stands for the site then.
  } finally {
    running.delete(hostname)
  }
}

export function forgetFavicon(hostname: string): void {
  markUrlFailed(`https://${hostname}/favicon.ico`)
  icons.delete(hostname)
  for (const listener of listeners) listener()
}

const markUrlFailed = (url: string) => localStorage.setItem(FAILED + url, String(Date.now()))

function isUrlFailedRecently(url: string): boolean {
  const entry = localStorage.getItem(FAILED + url)
  if (entry === null) return false
  if (Date.now() - Number.parseInt(entry, 10) < MEMORY_MS) return true
  localStorage.removeItem(FAILED + url)
  return false
}
