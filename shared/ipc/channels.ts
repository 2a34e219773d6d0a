import { z } from 'zod'

import type { SignInChannelType } from '../data/channel'
import { defineRoute, nothing } from './define'

/** One line of what the bot of a channel does. */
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
  /** Why it isn't. */
  error?: string
}

/** A person signs in to a platform by a code that they scan. */
export interface ChannelSignIn {
  channelId: string
  /** What the code says, while it is "pending". */
  url?: string
  /** "number": the person's phone shows one, and the platform wants to have it. */
  status: 'pending' | 'number' | 'confirmed' | 'expired' | 'error' | 'disconnected'
  /** The number that was typed last. */
  isWrong?: boolean
}

export const chatChannelRoutes = {
  /** The oldest first. */
  'channel.get_logs': defineRoute({ input: z.string(), output: z.custom<ChannelLogEntry[]>() }),
  /** Of all channels that are switched on. */
  'channel.get_statuses': defineRoute({ input: z.void(), output: z.custom<ChannelStatus[]>() }),
  /** The code that somebody has to scan now; null when none is needed. */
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
