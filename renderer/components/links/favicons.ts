import { useSyncExternalStore } from 'react'

import { uuid } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'
import { preferenceService } from '@renderer/services/PreferenceService'

const FAILED = 'favicon.failed.'
/** So long a site that has no icon isn't asked again. */
const MEMORY_MS = 24 * 60 * 60 * 1000

/** The icons that were fetched in this window, as "data:" addresses. */
const icons = new Map<string, string>()
/** Where they came from. */
const shown = new Map<string, string>()
const listeners = new Set<() => void>()
const running = new Set<string>()

export function useFavicon(hostname: string): string | undefined {
  return useSyncExternalStore(subscribe, () => icons.get(hostname))
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Asks for the icon of a site, once: the site itself, and the services that the user trusts with its name. */
export async function loadFavicon(hostname: string): Promise<void> {
  if (icons.has(hostname) || running.has(hostname)) return
  running.add(hostname)
  try {
    const sources = (await listSources(hostname)).filter((url) => !isUrlFailedRecently(url))
    const icon = await Promise.any(sources.map(fetchIcon))
    icons.set(hostname, icon.dataUrl)
    shown.set(hostname, icon.url)
    for (const listener of listeners) listener()
  } catch {
    // A letter stands for the site then.
  } finally {
    running.delete(hostname)
  }
}

async function listSources(hostname: string): Promise<string[]> {
  const services = (await preferenceService.get('chat.link.icon_services')).split(/\s+/)
  return [
    ...services
      .filter((service) => service.includes('{host}'))
      .map((service) => service.replace('{host}', hostname)),
    `https://${hostname}/favicon.ico`,
  ]
}

async function fetchIcon(url: string) {
  const { dataUrl } = await ipcApi.request('link_preview.fetch_image', { url, requestId: uuid() })
  if (dataUrl) return { url, dataUrl }
  markUrlFailed(url)
  throw new Error('No icon')
}

export function forgetFavicon(hostname: string): void {
  const url = shown.get(hostname)
  if (url) markUrlFailed(url)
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
