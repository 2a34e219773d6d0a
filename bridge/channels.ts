import type { Unsubscribe } from '@shared/ipc/bridge'

/** Named channels to the main process. */
export interface Channels {
  invoke<Reply>(channel: string, ...args: unknown[]): Promise<Reply>
  send(channel: string, ...args: unknown[]): void
  on(channel: string, listener: (...args: never[]) => void): Unsubscribe
}

/** What the runtime gives to this script alone: the page's own scripts can't reach it. */
export interface PageTransport extends Channels {
  readonly platform: string
  readonly environment: Readonly<Record<string, string | undefined>>
  /** Where the page can load a "file://" address. */
  fileAddress(fileUrl: string): string
  pathOf(file: File): Promise<string>
}
