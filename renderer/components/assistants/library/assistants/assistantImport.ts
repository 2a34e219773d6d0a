import { DEFAULT_ASSISTANT_SETTINGS, type ImportAssistant } from '@shared/data/assistant'
import { z } from 'zod'

/** One of several that has no name or no prompt. */
interface UnusableRecord {
  name: string
  /** Counts from 1. */
  place: number
}

/** The file holds no assistants, or also something that is none. */
export class InvalidAssistantFileError extends Error {
  constructor(readonly record?: UnusableRecord) {
    super('No assistants can be made of this file')
  }
}

const DEFAULT_EMOJI = '🤖'

const Text = z.string().trim()
const OptionalText = Text.nullish().catch('')
const RecordSchema = z.object({
  name: Text.min(1),
  prompt: Text.min(1),
  emoji: OptionalText,
  description: OptionalText,
  /** The first one counts. */
  group: z.array(z.unknown()).catch([]),
})

/** All of a file, or nothing: who imports half of it doesn't know what is missing. */
export function parseAssistantImportContent(content: string): ImportAssistant[] {
  const written = [parseJson(content)].flat()
  const records = written.flatMap((record) => RecordSchema.safeParse(record).data ?? [])
  if (records.length === 0) throw new InvalidAssistantFileError()
  if (records.length < written.length) throw new InvalidAssistantFileError(findUnusable(written))
  return records.map(({ name, prompt, emoji, description, group: [first] }) => ({
    name,
    prompt,
    emoji: emoji || DEFAULT_EMOJI,
    description: description ?? '',
    settings: DEFAULT_ASSISTANT_SETTINGS,
    ...(typeof first === 'string' && first.trim() && { groupName: first.trim() }),
  }))
}

function findUnusable(written: readonly unknown[]): UnusableRecord {
  const index = written.findIndex((record) => !RecordSchema.safeParse(record).success)
  const named = z.object({ name: Text }).safeParse(written[index])
  return { name: named.data?.name ?? '', place: index + 1 }
}

function parseJson(text: string): unknown {
  try {
    // Some editors begin a file with a mark of its encoding.
    return JSON.parse(text.replace(/^\uFEFF/, ''))
  } catch {
    return undefined
  }
}

interface ImportFailure {
  name: string
  error: unknown
}

/** One after another, so that they stand in the order of the file. A failure doesn't stop the others. */
export async function importAssistants(
  drafts: readonly ImportAssistant[],
  create: (draft: ImportAssistant) => Promise<unknown>,
): Promise<ImportFailure[]> {
  const failures: ImportFailure[] = []
  for (const draft of drafts) {
    await create(draft).catch((error: unknown) => failures.push({ name: draft.name, error }))
  }
  return failures
}
