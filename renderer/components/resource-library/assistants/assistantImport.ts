import { DEFAULT_ASSISTANT_SETTINGS, type ImportAssistant } from '@shared/data/assistant'
import { z } from 'zod'

/** The file holds no assistants, or one without a name or a prompt. */
export class InvalidAssistantFileError extends Error {}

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
const FileSchema = z.union([z.array(RecordSchema).min(1), RecordSchema.transform((record) => [record])])

/** All of a file, or nothing: who imports half of it doesn't know what is missing. */
export function parseAssistantImportContent(content: string): ImportAssistant[] {
  const { data } = FileSchema.safeParse(parseJson(content))
  if (!data) throw new InvalidAssistantFileError()
  return data.map(({ name, prompt, emoji, description, group: [first] }) => ({
    name,
    prompt,
    emoji: emoji || DEFAULT_EMOJI,
    description: description ?? '',
    settings: DEFAULT_ASSISTANT_SETTINGS,
    ...(typeof first === 'string' && first.trim() && { groupName: first.trim() }),
  }))
}

function parseJson(text: string): unknown {
  try {
    // Some editors begin a file with a mark of its encoding.
    return JSON.parse(text.replace(/^\uFEFF/, ''))
  } catch {
    return undefined
  }
}

export interface ImportFailure {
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
