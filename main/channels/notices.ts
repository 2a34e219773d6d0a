import { getErrorMessage } from '@shared/utils/errorMessage'

import type { ChannelAdapter, FileAttachment } from './ChannelAdapter'
import { sanitizeChannelOutput } from './content/sanitizeOutput'

export interface Notice {
  message?: string
  file?: FileAttachment
}

/** Tells the chats of these channels something that nobody there has asked for; or these chats alone. */
export async function sendNotice(
  adapters: readonly ChannelAdapter[],
  { message, file }: Notice,
  chatIds?: readonly string[],
) {
  const result = { messages: 0, files: 0, failures: [] as string[] }
  const text = message && sanitizeChannelOutput(message).text
  const attempt = async (what: 'message' | 'file', place: string, send: () => Promise<void>) => {
    try {
      await send()
      result[`${what}s`] += 1
    } catch (error) {
      result.failures.push(`${place} (${what}): ${getErrorMessage(error)}`)
    }
  }
  for (const adapter of adapters) {
    for (const chatId of chatIds ?? adapter.notifyChatIds) {
      const place = `${adapter.channelId}/${chatId}`
      if (text) await attempt('message', place, () => adapter.sendMessage(chatId, text))
      if (file) await attempt('file', place, () => adapter.sendFile(chatId, file))
    }
    for (const failure of result.failures) adapter.log.warn(`Failed to deliver a notice: ${failure}`)
  }
  return result
}
