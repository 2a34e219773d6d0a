import { z } from 'zod'

import type { SignInChannelType } from '../data/channel'
import { defineRoute, nothing } from './define'

/** An entry in the log of a channel's bot. */
export interface ChannelLogEntry {
  /** Milliseconds since 1970. */
  timestamp: number
  level: 'debug' | 'info' | 'warn' | 'error'
  message: string
  channelId: string
}

export interface ChannelStatus {
  channelId: string
  connected: boolean
  /** Why the channel is not connected. */
  error?: string
}

/** Progress of a sign-in to a chat platform by scanning a QR code. */
export interface ChannelSignIn {
  channelId: string
  /** Content of the QR code, while the status is "pending". */
  url?: string
  /** "number": the user's phone shows a number, which has to be entered here. */
  status: 'pending' | 'number' | 'confirmed' | 'expired' | 'error' | 'disconnected'
  /** Whether the number that was entered last is wrong. */
  isWrong?: boolean
}

export const chatChannelRoutes = {
  /** Log entries of a channel, the oldest first. */
  'channel.get_logs': defineRoute({ input: z.string(), output: z.custom<ChannelLogEntry[]>() }),
  /** Statuses of all enabled channels. */
  'channel.get_statuses': defineRoute({ input: z.void(), output: z.custom<ChannelStatus[]>() }),
  /** The sign-in that waits for its QR code to be scanned; null when none is needed. */
  'channel.get_sign_in': defineRoute({ input: z.string(), output: z.custom<ChannelSignIn | null>() }),
  'channel.answer_sign_in': defineRoute({
    input: z.strictObject({ channelId: z.string(), number: z.string().min(1) }),
    output: nothing,
  }),
}

export type ChatChannelEvents = {
  'channel.log': ChannelLogEntry
  'channel.status': ChannelStatus
} & { [Type in SignInChannelType as `channel.${Type}.qr_login`]: ChannelSignIn }
