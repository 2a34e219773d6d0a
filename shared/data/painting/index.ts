import { z } from 'zod'

/** Ids of file entries, in display order. */
const PaintingFilesSchema = z.strictObject({
  /** Images made by the model. */
  output: z.array(z.string()),
  /** Images given to the model. */
  input: z.array(z.string()),
})
export type PaintingFiles = z.infer<typeof PaintingFilesSchema>

/** A request for images, with its results. */
export interface Painting {
  id: string
  providerId: string
  modelId: string | null
  prompt: string
  files: PaintingFiles
  orderKey: string
  createdAt: string
  updatedAt: string
}

const fields = {
  providerId: z.string().min(1),
  modelId: z.string().nullish(),
  prompt: z.string(),
  files: PaintingFilesSchema,
}

/** The page chooses the id, because it already shows a draft under it. */
export const CreatePaintingSchema = z.strictObject({
  id: z.string().min(1).optional(),
  ...fields,
  prompt: fields.prompt.default(''),
  files: fields.files.optional(),
})
export type CreatePainting = z.input<typeof CreatePaintingSchema>

export const UpdatePaintingSchema = z.strictObject(fields).partial()
export type UpdatePainting = z.infer<typeof UpdatePaintingSchema>
