import type { ChannelListener, PageRuntime, Unsubscribe } from '@shared/ipc/bridge'
import { IpcChannel } from '@shared/ipc/IpcChannel'

import type { Channels } from './channels'

/** Pages that open before the application's services have channels of their own and nothing else. */
const EARLY_PAGE = /\/windows\/(relocation|migration)\//

/** What the other pages use directly; everything else goes through `window.api`. */
const DIRECT_CHANNELS: ReadonlySet<string> = new Set([
  IpcChannel.App_QuoteToMain,
  IpcChannel.Application_AllowQuit,
  IpcChannel.Application_PreventQuit,
  IpcChannel.BackupProgress,
  IpcChannel.RestoreProgress,
  IpcChannel.Python_ExecutionRequest,
  IpcChannel.Python_ExecutionResponse,
])

/** "relocation", "migration", or null for all other pages. */
export const earlyPageOf = (pathname: string): string | null => EARLY_PAGE.exec(pathname)?.[1] ?? null

export function createPageRuntime(
  channels: Channels,
  process: PageRuntime['process'],
  earlyPage: string | null,
): PageRuntime {
  const registrations = new Set<{ channel: string; listener: ChannelListener; stop: Unsubscribe }>()

  const check = (channel: string) => {
    const isOwn = earlyPage ? channel.startsWith(`${earlyPage}:`) : DIRECT_CHANNELS.has(channel)
    if (!isOwn) throw new Error(`This page has no channel "${channel}"`)
  }

  return {
    process,
    ipc: {
      async invoke(channel, ...args) {
        check(channel)
        return channels.invoke(channel, ...args)
      },
      send(channel, ...args) {
        check(channel)
        channels.send(channel, ...args)
      },
      on(channel, listener) {
        check(channel)
        const stop = channels.on(channel, (...args) => listener({}, ...args))
        const registration = { channel, listener, stop }
        registrations.add(registration)
        return () => {
          registrations.delete(registration)
          stop()
        }
      },
      removeListener(channel, listener) {
        const found = [...registrations].findLast(
          (entry) => entry.channel === channel && entry.listener === listener,
        )
        if (!found) return
        registrations.delete(found)
        found.stop()
      },
    },
  }
}
