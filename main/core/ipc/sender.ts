import fs from 'node:fs'
import { fileURLToPath } from 'node:url'

import type { MessageEvent } from '@runtime'

import { isPathInside } from '../fs'
import { isDev } from '../platform'
import { BUILD_ROOT } from '../program'

/** Whether a message comes from one of the application's own pages, in the top frame of its window. */
export function validateSender(event: MessageEvent, appRoot?: string): boolean {
  if (event.sender.kind === 'webview') return false
  const frame = event.senderFrame
  if (!frame || frame.parent) return false
  return isAppRendererUrl(frame.url, devServerUrl(), appRoot)
}

/** Whether a URL is one of the application's own pages: a file of the program, or one of the development server. */
export function isAppRendererUrl(
  url: string,
  devServer: string | undefined = devServerUrl(),
  appRoot: string = BUILD_ROOT,
): boolean {
  if (!URL.canParse(url)) return false
  const { protocol, origin } = new URL(url)
  if (protocol === 'file:') {
    const file = toPath(url)
    return file !== null && isPathInside(file, resolveAppRoot(appRoot))
  }
  return devServer !== undefined && URL.canParse(devServer) && origin === new URL(devServer).origin
}

/** URL of the development server that serves the pages; undefined in an installed program. */
export function devServerUrl(): string | undefined {
  return (isDev && process.env.ZS_DEV_SERVER_URL) || undefined
}

let lastRoot: { directory: string; real: string } | undefined

/** The real path of a directory, with links resolved. The last one is cached, because every message needs it. */
function resolveAppRoot(directory: string): string {
  if (lastRoot?.directory === directory) return lastRoot.real
  try {
    lastRoot = { directory, real: fs.realpathSync(directory) }
    return lastRoot.real
  } catch {
    // Without a real path the configured one is compared as it stands.
    return directory
  }
}

function toPath(url: string): string | null {
  try {
    return fileURLToPath(url)
  } catch {
    return null
  }
}
