import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { rm, truncate, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { deserialize, serialize } from 'node:v8'

import type { ChatChunk } from '@shared/ai/chat'
import { LiveMessage } from '@shared/ai/LiveMessage'
import { serializeError, toSerializable } from '@shared/ai/serializedError'
import type { MessagePart } from '@shared/data/message'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { ChunkLog } from './ChunkLog'
import { type ChunkPiece, putTogether, takeApart } from './longTexts'

const logger = loggerService.withContext('AnswerJournal')

/** So much of an answer is lost at most when the program ends without warning, and the moment that a write takes. */
const WRITE_AFTER_MS = 250
const MOST_IN_FRAME = 2 ** 20
const LENGTH_BYTES = 4

/** Which table holds the message, and its id. */
interface JournalName {
  kind: string
  messageId: string
}

/**
 * Writes an answer down while it is coming. The database gets it once, when it is complete: to store it there again and
 * again would hold up every window for longer each time. Here only what is new is added to a file beside the database,
 * which goes when the answer is stored. After a crash, `recoverAnswer` gives back what was said.
 */
export class AnswerJournal {
  private readonly file: string
  private fresh = new ChunkLog()
  private unwritten: Buffer[] = []
  private size = 0
  private timer: NodeJS.Timeout | undefined
  private writing: Promise<void> | undefined
  private isOver = false

  constructor(name: JournalName) {
    this.file = fileOf(name)
  }

  add(chunk: ChatChunk): void {
    this.fresh.add(chunk)
    this.writeSoon()
  }

  /** The answer is stored, or nobody wants it any more. */
  async remove(): Promise<void> {
    this.isOver = true
    clearTimeout(this.timer)
    await this.writing
    // What stays is removed at the next start.
    await rm(this.file, { force: true }).catch(() => {})
  }

  private writeSoon(): void {
    if (this.isOver || this.timer) return
    this.timer = setTimeout(() => (this.writing = this.write()), WRITE_AFTER_MS)
  }

  private async write(): Promise<void> {
    const pieces = this.fresh.read().flatMap(({ chunk }) => takeApart(chunk))
    this.fresh = new ChunkLog()
    let inFrame = 0
    for (const piece of pieces) {
      const bytes = encode(piece)
      this.unwritten.push(...bytes)
      inFrame += bytes[1].length
      if (inFrame > MOST_IN_FRAME) {
        await setImmediate()
        inFrame = 0
      }
    }
    try {
      await writeFile(this.file, this.unwritten, { flag: this.size === 0 ? 'w' : 'a', mode: 0o600 })
      this.size += this.unwritten.reduce((sum, bytes) => sum + bytes.length, 0)
      this.unwritten = []
    } catch (error) {
      // It is tried again with the next piece, behind what is whole.
      logger.warn('An answer could not be written down on its way', serializeError(error))
      await truncate(this.file, this.size).catch(() => {})
    }
    this.timer = undefined
    if (this.fresh.seq > 0) this.writeSoon()
  }
}

/**
 * For an answer in whose middle the program ended: `begun`, as the database has it, with all that was said afterwards,
 * and when the last of it came.
 */
export function recoverAnswer(
  name: JournalName,
  begun: MessagePart[],
): { parts: MessagePart[]; endedAt?: number } {
  const file = fileOf(name)
  if (!existsSync(file)) return { parts: begun }
  const answer = new LiveMessage(begun)
  for (const chunk of putTogether(readPieces(readFileSync(file)))) answer.add(chunk)
  return { parts: answer.read(), endedAt: statSync(file).mtimeMs }
}

function* readPieces(bytes: Buffer): Generator<ChunkPiece> {
  let at = 0
  while (at + LENGTH_BYTES <= bytes.length) {
    const start = at + LENGTH_BYTES
    at = start + bytes.readUInt32LE(at)
    if (at > bytes.length) return // The program ended in the middle of it.
    yield deserialize(bytes.subarray(start, at)) as ChunkPiece
  }
}

/** At start, once what they tell is in the database. */
export function removeJournals(kind: string): void {
  const folder = application.getPath('app.database.answers')
  for (const name of readdirSync(folder)) {
    if (name.startsWith(`${kind}-`)) rmSync(path.join(folder, name), { force: true })
  }
}

const fileOf = ({ kind, messageId }: JournalName): string =>
  path.join(application.getPath('app.database.answers'), `${kind}-${messageId}`)

/** In the form in which threads pass values on: for long texts many times as quick as JSON. */
function encode(piece: ChunkPiece): [length: Buffer, content: Buffer] {
  const length = Buffer.alloc(LENGTH_BYTES)
  const content = toBytes(piece)
  length.writeUInt32LE(content.length)
  return [length, content]
}

function toBytes(piece: ChunkPiece): Buffer {
  try {
    return serialize(piece)
  } catch {
    return serialize(toSerializable(piece)) // A tool has answered with something that is no plain data.
  }
}
