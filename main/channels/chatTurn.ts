import { buildAgentSessionTopicId } from '@shared/data/agent'

import { application } from '../core/application'
import type { ChannelAdapter } from './ChannelAdapter'
import { ChannelAdapterListener } from './ChannelAdapterListener'
import type { ChatQuestion } from './ChannelMessageHandler'
import { resolveSession, saveMedia } from './chatSessions'
import { wrapExternalContent } from './content/externalContent'
import { timing } from './timing'

/**
 * Has the agent answer in the session of the chat, and resolves when the answer is delivered; "silent" when there was none.
 * Or nothing is begun: somebody else is being answered there, or the program is about to start anew.
 */
export async function runChatTurn(
  question: ChatQuestion,
  findAdapter: () => ChannelAdapter | undefined,
  signal: AbortSignal,
  /** From now on the agent knows of the question. */
  onStarted: () => void = () => {},
): Promise<'answered' | 'silent' | 'busy'> {
  const { channelId, chatId, userName, messageId } = question
  // The channel was switched off, or the chat taken off its list.
  if (!findAdapter()?.admits(chatId)) {
    onStarted()
    return 'answered'
  }
  const runtime = application.get('AgentSessionRuntimeService')
  const streams = application.get('AiStreamManager')
  const session = resolveSession(channelId, chatId, userName)
  const { id: sessionId, workspace, agentId } = session
  if (runtime.isSessionBusy(sessionId) || streams.isWriteQuiesced) return 'busy'

  const topicId = buildAgentSessionTopicId(sessionId)
  const listener = new ChannelAdapterListener({ findAdapter, chatId, replyToMessageId: messageId })
  const end = () => streams.abort(topicId, 'channel-session-aborted')
  const typing = showTyping(findAdapter, chatId)
  try {
    const text = await describeQuestion(question, workspace.path, findAdapter()?.channel.type ?? '')
    signal.throwIfAborted()
    const result = await runtime.startAgentSessionRun({
      sessionId,
      userParts: [{ type: 'text', text }],
      listeners: [listener],
      headless: true,
      requireIdle: { expectedAgentId: agentId! },
    })
    if (result.mode === 'not-started') return 'busy'
    onStarted()
    signal.addEventListener('abort', end, { once: true })
    if (signal.aborted) end()
    await listener.delivered
    return listener.hasAnswer ? 'answered' : 'silent'
  } catch (error) {
    // The program was told to be quiet while the turn was prepared.
    if (streams.isWriteQuiesced && !streams.hasLiveStream(topicId)) return 'busy'
    throw error
  } finally {
    typing.stop()
    signal.removeEventListener('abort', end)
    streams.removeListener(topicId, listener.id)
  }
}

async function describeQuestion(
  question: ChatQuestion,
  workspace: string,
  channelType: string,
): Promise<string> {
  const { text, media, isCommand } = question
  // A program reads commands at the very beginning alone; what follows the name is a stranger's text all the same.
  if (isCommand) {
    const [command = '', ...args] = text.split(' ')
    return args.length > 0
      ? `${command} ${wrapExternalContent(args.join(' '), { ...question, channelType })}`
      : command
  }
  const files = await saveMedia(workspace, media)
  const list =
    files.length > 0 ? ['', 'Attached files, in the workspace:', ...files.map((file) => `- ${file}`)] : []
  return wrapExternalContent([text, ...(media.notes ?? []), ...list].join('\n').trim(), {
    ...question,
    channelType,
  })
}

function showTyping(findAdapter: () => ChannelAdapter | undefined, chatId: string): { stop(): void } {
  let isAsking = false
  const show = async () => {
    // A platform that wants a pause is not asked again meanwhile.
    if (isAsking) return
    isAsking = true
    // Nobody misses it when it can't be shown.
    await findAdapter()
      ?.sendTypingIndicator?.(chatId)
      .catch(() => {})
    isAsking = false
  }
  void show()
  const timer = setInterval(() => void show(), timing.typingMs)
  return { stop: () => clearInterval(timer) }
}
