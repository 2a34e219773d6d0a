import type { Unsubscribe } from '@shared/ipc/bridge'

/** Named channels to the main process, as the runtime gives them to this script alone. */
export interface Channels {
  invoke<Reply>(channel: string, ...args: unknown[]): Promise<Reply>
  send(channel: string, ...args: unknown[]): void
  on(channel: string, listener: (...args: never[]) => void): Unsubscribe
}
