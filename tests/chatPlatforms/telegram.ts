import { startPlatformServer } from './platformServer.ts'

const BOT_TOKEN = '123456:the-token-of-the-test-bot'

/** What the bot hands over with its calls, each with some of it. */
interface Args {
  chat_id: number | string
  text: string
  parse_mode?: string
  reply_parameters?: { message_id: number }
  draft_id?: number
  file_id?: string
  offset?: number
  message_thread_id?: number
}

interface Sent {
  chat: number
  text: string
  parse_mode?: string
  reply_parameters?: { message_id: number }
  /** The topic in which it stands. */
  topic?: number
}

/**
 * Plays Telegram: it hands out what people write until the bot has received it, and keeps what the bot sends.
 *
 *     telegram.write(42, 'Hello')
 *     await telegram.untilSent(1)
 */
export async function startTelegram() {
  const updates: { update_id: number; message: Record<string, unknown> }[] = []
  const sent: Sent[] = []
  const drafts: Sent[] = []
  const documents: { chat: number; topic?: number; filename: string; content: string }[] = []
  const files = new Map<string, Buffer>()
  let count = 0
  let wakeUp = Promise.withResolvers<void>()

  const telegram = {
    token: BOT_TOKEN,
    sent,
    drafts,
    documents,
    /** How many ask for news at this moment; there must never be two. */
    polls: 0,
    mostPolls: 0,
    /** Takes the place of the next answers of a method. */
    refusals: new Map<string, { status: number; body: unknown }[]>(),
    /** The number of the message. */
    write(
      chat: number,
      text: string,
      { name = 'Ada', ...more }: Record<string, unknown> & { name?: string } = {},
    ) {
      count += 1
      const from = { id: chat, first_name: name }
      const message = { message_id: count, chat: { id: chat, type: 'private' }, from, text, ...more }
      telegram.push({ update_id: count, message })
      return count
    },
    push(update: (typeof updates)[number]) {
      updates.push(update)
      wakeUp.resolve()
      wakeUp = Promise.withResolvers()
    },
    /** A file that can come with a message, under its `file_id`. */
    addFile: (id: string, content: Buffer) => void files.set(id, content),
  }

  const methods: Record<string, (args: Args) => unknown> = {
    getMe: () => ({ id: 1, is_bot: true, username: 'test_bot' }),
    getFile: ({ file_id }) => ({ file_id, file_path: `files/${file_id}` }),
    sendChatAction: () => true,
    sendMessageDraft: ({ chat_id, draft_id, text }) => {
      if (!draft_id) throw new Error('Bad Request: DRAFT_ID_INVALID')
      drafts.push({ chat: Number(chat_id), text })
      return true
    },
    sendMessage: ({ chat_id, text, parse_mode, reply_parameters, message_thread_id: topic }) => {
      if (topic === 1) throw new Error('Bad Request: message thread not found')
      if (!text || text.length > 4096) throw new Error('Bad Request: message is too long')
      if (parse_mode === 'MarkdownV2') refuseBareSigns(text)
      sent.push({ chat: Number(chat_id), text, parse_mode, reply_parameters, ...(topic && { topic }) })
      return { message_id: (count += 1) }
    },
  }

  const server = await startPlatformServer<Args>(async ({ path, headers, raw, body }, response) => {
    const [, bot, method = ''] = /^\/(?:file\/)?bot([^/]+)\/(.*)$/.exec(path) ?? []
    if (bot !== BOT_TOKEN) return { status: 401, body: failure(401, 'Unauthorized') }
    if (path.startsWith('/file/')) return { body: files.get(method.replace('files/', '')) ?? Buffer.alloc(0) }
    const refusal = telegram.refusals.get(method)?.shift()
    if (refusal) return refusal
    if (method === 'sendDocument') {
      const form = await new Response(new Uint8Array(raw), {
        headers: { 'content-type': headers['content-type']! },
      }).formData()
      const file = form.get('document') as File
      const topic = Number(form.get('message_thread_id'))
      documents.push({
        chat: Number(form.get('chat_id')),
        ...(topic && { topic }),
        filename: file.name,
        content: await file.text(),
      })
      return { body: { ok: true, result: { message_id: (count += 1) } } }
    }
    if (method === 'getUpdates') {
      const { offset = 0 } = body
      telegram.polls += 1
      telegram.mostPolls = Math.max(telegram.mostPolls, telegram.polls)
      const gone = new Promise<void>((resolve) => response.on('close', resolve))
      void gone.then(() => (telegram.polls -= 1))
      const confirmed = updates.findLastIndex(({ update_id }) => update_id < offset)
      updates.splice(0, confirmed + 1)
      while (updates.length === 0 && !response.destroyed) await Promise.race([wakeUp.promise, gone])
      return { body: { ok: true, result: [...updates] } }
    }
    try {
      const answer = methods[method]
      if (!answer) return { status: 404, body: failure(404, 'Not Found') }
      return { body: { ok: true, result: answer(body) } }
    } catch (error) {
      return { status: 400, body: failure(400, (error as Error).message) }
    }
  })
  return Object.assign(telegram, { url: server.url, requests: server.requests, stop: server.stop })
}

const failure = (error_code: number, description: string) => ({ ok: false, error_code, description })

/** As the real one does: a sign that means nothing where it stands must have a backslash. */
function refuseBareSigns(text: string): void {
  const outsideCode = text.replace(/```[^]*?```|`[^`]*`/g, '').replace(/\]\([^)]*\)/g, ']')
  const bare = /(?<!\\)(?:[#+\-={}.!()|]|(?<!^)>)/m.exec(outsideCode.replace(/\\\\/g, ''))
  if (bare) throw new Error(`Bad Request: can't parse entities: Character '${bare[0]}' is reserved`)
}
