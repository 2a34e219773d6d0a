import { z } from 'zod'

/** A query value that a page may send alone or as a list; the handler always gets a list. */
export const oneOrMany = <Item extends z.ZodType>(item: Item, max = Infinity) =>
  z
    .union([item.transform((value) => [value]), z.array(item)])
    .refine((items) => items.length > 0, 'must not be empty')
    .refine((items) => items.length <= max, `must not hold more than ${max}`)
