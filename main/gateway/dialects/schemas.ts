import { z } from 'zod'

import type { JsonAnswer } from '../../ai/requests/AiRequest'

/** Clients write null for what they leave out. */
export const optional = <Schema extends z.ZodType>(schema: Schema) =>
  schema.nullish().transform((value) => value ?? undefined) as unknown as z.ZodOptional<Schema>

/** How OpenAI's languages describe the JSON that an answer shall be. */
export const jsonSchemaFields = {
  name: optional(z.string()),
  description: optional(z.string()),
  schema: optional(z.record(z.string(), z.unknown())),
  strict: optional(z.boolean()),
}

export function toJsonAnswer(type: string | undefined, wish: JsonAnswer = {}): JsonAnswer | undefined {
  if (type === 'json_object') return {}
  const { name, description, schema, strict } = wish
  return type === 'json_schema' ? { name, description, schema, strict } : undefined
}

/** A part by its `type`. Parts of other types pass as they are: newer clients send some that nobody here knows. */
export function blockOf<Known extends Record<string, z.ZodObject>>(known: Known) {
  type Block = { [Type in keyof Known]: z.infer<Known[Type]> }[keyof Known] | { type: 'other'; name: string }
  return z.looseObject({ type: z.string() }).transform((block, context): Block => {
    const schema = Object.hasOwn(known, block.type) && known[block.type]
    if (!schema) return { type: 'other', name: block.type }
    const result = schema.safeParse(block)
    if (result.success) return result.data as Block
    context.issues.push(...result.error.issues.map((issue) => ({ ...issue, input: block }) as never))
    return z.NEVER
  })
}
