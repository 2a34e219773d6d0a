import { randomUUID } from 'node:crypto'

import { app, createWindow, isPublicHost, type Site } from '@runtime'

import type { HandlersOf } from '@shared/ipc/define'
import type { webviewRoutes } from '@shared/ipc/webview'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { openWebsite } from '../services/desktop/openOutside'
import { callingWindow } from '../services/windows/callingWindow'
import { guardForeignPage } from '../services/windows/pageGuards'
import { WindowType } from '../services/windows/windowTypes'

const logger = loggerService.withContext('Webviews')

interface Webview {
  site: Site
  windowId: string
  opensLinksOutside: boolean
}
const webviews = new Map<string, Webview>()

/** Those of searching, printing and saving, and the ones that tabs and commands of the window have. */
const HELD_KEYS = ['f', 'p', 's', 'k', 't', 'w', 'n', 'tab', ',']

export const webviewHandlers: HandlersOf<typeof webviewRoutes> = {
  async 'webview.open'({ url }, context) {
    if (!keepsLoginInFrame(new URL(url))) return null
    tellOfDownloads()
    const { window, id: windowId } = callingWindow(context)
    const site = await window.page.addSite({ url, heldKeys: HELD_KEYS })
    const webviewId = randomUUID()
    const webview: Webview = { site, windowId, opensLinksOutside: true }
    webviews.set(webviewId, webview)

    const ipc = application.get('IpcApiService')
    site.on('changed', (state) => ipc.send(windowId, 'webview.changed', { webviewId, ...state }))
    site.on('key', (key) => ipc.send(windowId, 'webview.search_hotkey_pressed', { webviewId, ...key }))
    site.on('link', (link) => (webview.opensLinksOutside ? openOutside(link) : openWindow(link)))
    site.on('window-opened', ({ page }) => guardForeignPage(page))
    site.on('gone', () => webviews.delete(webviewId))
    return { webviewId, address: site.address }
  },
  'webview.open_window': ({ url }) => openWindow(url),
  'webview.go'({ webviewId, to }, context) {
    const { site } = findWebview(webviewId, context)
    return to === 'reload' ? site.reload() : site.go(to === 'back' ? -1 : 1)
  },
  'webview.find': ({ webviewId, text, isBackwards }, context) =>
    findWebview(webviewId, context).site.find(text, isBackwards ? -1 : 1),
  'webview.set_open_link_external'({ webviewId, isExternal }, context) {
    findWebview(webviewId, context).opensLinksOutside = isExternal
  },
}

function findWebview(id: string, context: Parameters<typeof callingWindow>[0]): Webview {
  const webview = webviews.get(id)
  if (webview?.windowId !== callingWindow(context).id) throw new Error('The window shows no such site')
  return webview
}

let isTellingOfDownloads = false

/** Sites alone save files by themselves, so it is enough to begin with the first one. */
function tellOfDownloads(): void {
  if (isTellingOfDownloads) return
  isTellingOfDownloads = true
  app.on('downloaded', (file) => {
    application.getReady('IpcApiService')?.broadcastToType(WindowType.Main, 'webview.downloaded', file)
  })
}

/** In a frame cookies must be secure, and browsers send such ones over plain HTTP to this computer alone. */
function keepsLoginInFrame({ protocol, hostname }: URL): boolean {
  const isThisComputer = /^(127(\.\d+){3}|\[::1\]|(.+\.)?localhost)$/.test(hostname)
  // The sites of the public web lead to HTTPS by themselves.
  return protocol === 'https:' || isThisComputer || isPublicHost(hostname)
}

function openOutside(url: string): void {
  openWebsite(url).catch((error: unknown) => logger.warn('Could not open a link of a site', error))
}

/** It shares its logins with the browser's other windows. */
function openWindow(url: string): void {
  const { page } = createWindow({ width: 1100, height: 760, isForeign: true })
  guardForeignPage(page)
  page.loadURL(url).catch((error: unknown) => logger.warn('Could not show a site in its window', error))
}
