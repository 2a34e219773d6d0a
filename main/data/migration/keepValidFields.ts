import type { z } from 'zod'

/** Of an old record what today's schema takes, each member by itself: an odd one doesn't cost the others. */
export function keepValidFields<Shape extends z.ZodRawShape>(
  { shape }: z.ZodObject<Shape>,
  record: Record<string, unknown>,
): Partial<z.output<z.ZodObject<Shape>>> {
  const fields = Object.entries(shape).flatMap(([name, schema]) => {
    if (record[name] === undefined || record[name] === null) return []
    const { success, data } = (schema as z.ZodType).safeParse(record[name])
    return success ? [[name, data] as const] : []
  })
  return Object.fromEntries(fields) as Partial<z.output<z.ZodObject<Shape>>>
}
