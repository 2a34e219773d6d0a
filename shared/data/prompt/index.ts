import { z } from 'zod'

/** A text that the user has saved for reuse. */
export interface Prompt {
  id: string
  title: string
  content: string
  orderKey: string
  createdAt: string
  updatedAt: string
}

export const CreatePromptSchema = z.strictObject({
  title: z.string().trim().min(1),
  content: z.string().min(1),
})
export type CreatePrompt = z.infer<typeof CreatePromptSchema>

export const UpdatePromptSchema = CreatePromptSchema.partial()
export type UpdatePrompt = z.infer<typeof UpdatePromptSchema>
