import { rmSync } from 'node:fs'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as delay } from 'node:timers/promises'

import { MessageServiceBackend } from '@main/ai/stream/MessageServiceBackend'
import { PersistenceListener } from '@main/ai/stream/PersistenceListener'
import { DbService } from '@main/data/db/DbService'
import { messageService } from '@main/data/message/MessageService'
import { topicService } from '@main/data/topic/TopicService'
import type { ChatChunk } from '@shared/ai/chat'

import { testApp } from '../support/testApp'
import type { Benchmark } from './types'

const FRAME_MS = 16
const MODEL = 'mine::gpt-4o'

const app = await testApp({ services: { DbService } })
process.once('exit', () => rmSync(app.folder, { recursive: true, force: true }))
const topic = topicService.create({ name: 'Long answers' })

/** Text in which no two lines are the same. */
const write = (chars: number): string => {
  const lines: string[] = []
  for (let size = 0; size < chars; size += lines.at(-1)!.length + 1) {
    lines.push(`Line ${lines.length}: ${(lines.length * 7919).toString(36)} of ${(size * 31).toString(36)}`)
  }
  return Buffer.from(lines.join('\n').slice(0, chars)).toString()
}

function reserveAnswer(): string {
  return messageService.create(topic.id, { role: 'assistant', data: { parts: [] } }).id
}

/** The longest time for which the thread did nothing else, while an answer with these outputs was written down. */
async function measureJournal(outputs: string[]): Promise<number> {
  const listener = new PersistenceListener({
    topicId: topic.id,
    backend: new MessageServiceBackend({ assistantMessageId: reserveAnswer() }),
    onPersistFailed: () => {},
  })
  await delay(100)
  const stops = monitorEventLoopDelay({ resolution: 1 })
  stops.enable()
  for (const [index, output] of outputs.entries()) {
    const chunk: ChatChunk = { type: 'tool-output-available', toolCallId: `${index}`, output }
    listener.onChunk(chunk, MODEL)
    if (index % 10 === 0) await delay(1)
  }
  await delay(1000)
  stops.disable()
  listener.onRemoved()
  return stops.max / 1e6
}

/** By the thread's own time: other programs on a busy machine must not count. */
function measureEnd(chars: number): number {
  const id = reserveAnswer()
  const parts = [{ type: 'text' as const, text: write(chars) }]
  const before = process.threadCpuUsage()
  messageService.finalizeAssistantMessage(id, { data: { parts }, status: 'success' })
  const { user, system } = process.threadCpuUsage(before)
  return (user + system) / 1000
}

measureEnd(100_000) // The first one prepares its statements.

export const benchmarks: Benchmark[] = [
  {
    name: 'longest stop while 200 tool outputs of 50 KB are written down',
    unit: 'ms',
    target: FRAME_MS,
    run: () => measureJournal(Array.from({ length: 200 }, () => write(50_000))),
  },
  {
    name: 'longest stop while one tool output of 10 MB is written down',
    unit: 'ms',
    target: FRAME_MS,
    run: () => measureJournal([write(10_000_000)]),
  },
  { name: 'an answer of 2 MB stored', unit: 'ms', target: 100, run: async () => measureEnd(2_000_000) },
  { name: 'an answer of 20 MB stored', unit: 'ms', target: 1000, run: async () => measureEnd(20_000_000) },
]
