import { z } from 'zod'

/** A label for entities of all types. */
export interface Tag {
  id: string
  name: string
  color: string | null
  createdAt: string
  updatedAt: string
}

export const CreateTagSchema = z.strictObject({
  name: z.string().trim().min(1),
  color: z.string().nullish(),
})
export type CreateTag = z.infer<typeof CreateTagSchema>

export const UpdateTagSchema = CreateTagSchema.partial()
export type UpdateTag = z.infer<typeof UpdateTagSchema>
