import { isRecord } from '@shared/utils/isRecord'
import { z } from 'zod'

/** What an agent asks with its question tool, and what it is answered. */

export const AskUserQuestionOptionSchema = z.object({
  label: z.string(),
  description: z.string().optional(),
  preview: z.string().optional(),
})

export const AskUserQuestionItemSchema = z.object({
  question: z.string(),
  header: z.string(),
  options: z.array(AskUserQuestionOptionSchema).min(2).max(4),
  multiSelect: z.boolean().default(false),
})
export type AskUserQuestionItem = z.infer<typeof AskUserQuestionItemSchema>

export const AskUserQuestionToolInputSchema = z.object({
  questions: z.array(AskUserQuestionItemSchema).min(1).max(4),
  /** By the text of the question; of several choices the labels, with commas between them. */
  answers: z.record(z.string(), z.string()).optional(),
  annotations: z.record(z.string(), z.record(z.string(), z.unknown())).optional(),
  metadata: z.record(z.string(), z.unknown()).optional(),
})
export type AskUserQuestionToolInput = z.infer<typeof AskUserQuestionToolInputSchema>

export const parseAskUserQuestionToolInput = (value: unknown): AskUserQuestionToolInput | undefined =>
  AskUserQuestionToolInputSchema.safeParse(value).data

/** As the program of agents tells them to the model: "What?"="This", "When?"="Now". */
const TOLD_ANSWERS = /"(.*?)"="(.*?)"(?=[,.\s]|$)/gs

/** They stand in the input once the user has answered, or in the output. */
export function getAskUserQuestionAnswers(value: unknown): Record<string, string> | undefined {
  if (typeof value === 'string') {
    return Object.fromEntries(
      [...value.matchAll(TOLD_ANSWERS)].map(([, question, answer]) => [question, answer]),
    )
  }
  const answers = isRecord(value) ? value['answers'] : undefined
  if (!isRecord(answers)) return undefined
  return Object.fromEntries(
    Object.entries(answers).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
  )
}
