import { constants } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { z } from 'zod'

import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import { loggerService } from '../../core/logger'
import { isMissing } from '../../files/pathGuards'
import { findAgentFile } from '../dataDirectory'

const logger = loggerService.withContext('AgentMemory')

/** What an agent keeps for later: facts, written anew as a whole, and a journal that only grows. */
const FACTS = 'FACT.md'
const JOURNAL = 'JOURNAL.jsonl'
/** Absent on Windows. */
const NO_FOLLOW = constants.O_NOFOLLOW ?? 0

const EntrySchema = z.object({ ts: z.string(), tags: z.array(z.string()), text: z.string() })
type JournalEntry = z.infer<typeof EntrySchema>

const folderOf = (dataPath: string) => path.join(dataPath, 'memory')

export async function replaceFacts(dataPath: string, content: string): Promise<void> {
  await atomicWriteFile(await fileIn(folderOf(dataPath), FACTS), content, { mode: 0o600 })
}

export async function appendToJournal(
  dataPath: string,
  { text, tags }: Omit<JournalEntry, 'ts'>,
): Promise<JournalEntry> {
  const file = await fileIn(folderOf(dataPath), JOURNAL)
  const entry = { ts: new Date().toISOString(), tags, text }
  const flags = constants.O_APPEND | constants.O_CREAT | constants.O_WRONLY | NO_FOLLOW
  await using journal = await fs.open(file, flags, 0o600)
  await journal.writeFile(`${JSON.stringify(entry)}\n`)
  return entry
}

interface JournalSearch {
  /** Found in the text, in any letter case; empty for every text. */
  query: string
  tag: string
  limit: number
}

/** The newest first; nothing when there is no journal yet. */
export async function searchJournal(
  dataPath: string,
  { query, tag, limit }: JournalSearch,
): Promise<JournalEntry[] | undefined> {
  const file = await fileIn(folderOf(dataPath), JOURNAL)
  const content = await readWithoutLinks(file)
  const isSame = (one: string) => one.toLowerCase() === tag.toLowerCase()
  return content
    ?.split('\n')
    .flatMap((line) => readLine(file, line))
    .filter(({ text, tags }) => {
      return (!tag || tags.some(isSame)) && text.toLowerCase().includes(query.toLowerCase())
    })
    .slice(-limit)
    .toReversed()
}

function readLine(journal: string, line: string): JournalEntry[] {
  if (!line.trim()) return []
  try {
    return [EntrySchema.parse(JSON.parse(line))]
  } catch {
    logger.warn('Skipping corrupted journal line', { journal, line: line.slice(0, 100) })
    return []
  }
}

const fileIn = async (folder: string, name: string): Promise<string> =>
  (await findAgentFile(folder, name)) ?? path.join(folder, name)

async function readWithoutLinks(file: string): Promise<string | undefined> {
  try {
    await using handle = await fs.open(file, constants.O_RDONLY | NO_FOLLOW)
    return await handle.readFile('utf8')
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}
