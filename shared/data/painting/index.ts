import { z } from 'zod'

/** Ids of file entries, in the order in which they are shown. */
const PaintingFilesSchema = z.strictObject({
  /** Made by the model. */
  output: z.array(z.string()),
  /** Given to the model. */
  input: z.array(z.string()),
})
export type PaintingFiles = z.infer<typeof PaintingFilesSchema>

/** One generation of images. */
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

/** The page draws the id, under which it already shows its draft. */
export const CreatePaintingSchema = z.strictObject({
  id: z.string().min(1).optional(),
  ...fields,
  prompt: fields.prompt.default(''),
  files: fields.files.optional(),
})
export type CreatePainting = z.input<typeof CreatePaintingSchema>

export const UpdatePaintingSchema = z.strictObject(fields).partial()
export type UpdatePainting = z.infer<typeof UpdatePaintingSchema>
