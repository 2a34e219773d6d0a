import { mkdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'

import { endsWithin } from '@shared/utils/endsWithin'

import { atomicWriteFile } from '../core/atomicFiles/atomicWrite'
import { isNodeError } from '../core/fs'
import { loggerService } from '../core/logger'
import type { ChannelMedia, ChannelMessage, GatewaySession } from './ChannelAdapter'

const logger = loggerService.withContext('ChannelManager')

/** Platforms keep what a bot doesn't fetch for about as long. */
const LONGEST_MS = 24 * 60 * 60_000
const MEDIA_PATIENCE_MS = 2000

export interface WaitingMessage {
  channelId: string
  message: ChannelMessage
  /** An agent is answering it, and the chat has not heard the end. */
  isBegun?: boolean
}
interface KeptMessage {
  channelId: string
  isBegun?: boolean
  message: Omit<ChannelMessage, 'media'>
  media?: ChannelMedia
}

/** Where the conversation of a channel with its platform stands. */
interface ChannelPosition {
  channelId: string
  /** Another bot of the same channel begins anew. */
  bot: string
  messageIds: string[]
  session?: GatewaySession
}
interface Kept {
  messages: readonly WaitingMessage[]
  positions: ChannelPosition[]
}

interface KeptFile {
  keptAt: number
  messages: KeptMessage[]
  /** Earlier versions have kept messages alone. */
  positions?: ChannelPosition[]
}

/** The program ends before somebody was answered; the platform believes that the bot has the message. */
export async function keepMessages(file: string, { messages: waiting, positions }: Kept): Promise<void> {
  if (waiting.length + positions.length === 0) return
  const messages = await Promise.all(
    waiting.map(async ({ message: { media, ...message }, ...rest }): Promise<KeptMessage> => {
      const isLoaded = media && (await endsWithin(media, MEDIA_PATIENCE_MS))
      return { ...rest, message: { ...message, named: undefined }, ...(isLoaded && { media: await media }) }
    }),
  )
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
  await atomicWriteFile(file, JSON.stringify({ keptAt: Date.now(), messages, positions }), { mode: 0o600 })
}

/** Files can be large, and those that wait are kept again and again. */
export const withoutMedia = ({ message, ...waiting }: WaitingMessage): WaitingMessage => ({
  ...waiting,
  message: { ...message, ...(message.media && { media: Promise.resolve(LOST_MEDIA) }) },
})
const LOST_MEDIA: ChannelMedia = { notes: ['[Attachment — lost when the program ended, ask for it again]'] }

/** Once: whatever becomes of them now, they don't come again. */
export async function takeKeptMessages(file: string): Promise<Kept> {
  const nothing = { messages: [], positions: [] }
  try {
    const text = await readFile(file, 'utf8')
    await rm(file)
    const { keptAt, messages, positions = [] } = JSON.parse(text) as KeptFile
    if (Date.now() - keptAt > LONGEST_MS) return nothing
    return {
      messages: messages.map(({ message, media, ...waiting }) => ({
        ...waiting,
        message: { ...message, ...(media && { media: Promise.resolve(media) }) },
      })),
      positions,
    }
  } catch (error) {
    if (!isNodeError(error, 'ENOENT'))
      logger.error('Failed to read the messages that were not answered', error)
    return nothing
  }
}
