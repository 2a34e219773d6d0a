import { z } from 'zod'

/** Where a moved item goes: to an end of its list, or next to another item. */
export const EndAnchorSchema = z.strictObject({ position: z.enum(['first', 'last']) })
export const BeforeAnchorSchema = z.strictObject({ before: z.string().min(1) })
export const AfterAnchorSchema = z.strictObject({ after: z.string().min(1) })

export const OrderRequestSchema = z.union([EndAnchorSchema, BeforeAnchorSchema, AfterAnchorSchema])
export type Anchor = z.infer<typeof OrderRequestSchema>

const MoveSchema = z.strictObject({ id: z.string().min(1), anchor: OrderRequestSchema })
export type Move = z.infer<typeof MoveSchema>

/** Moves are applied one after another, each to the order that the earlier ones left. */
export const OrderBatchRequestSchema = z.strictObject({ moves: z.array(MoveSchema) })
