import { z } from 'zod'

import { EntityTypeSchema } from '../entity'

const GroupIdSchema = z.uuidv4()
const GroupNameSchema = z.string().trim().min(1)
const GROUP_NAME_MAX_LENGTH = 64

/** A group of entities of one type; each entity is in one group at most. */
const GroupSchema = z.strictObject({
  id: GroupIdSchema,
  entityType: EntityTypeSchema,
  name: GroupNameSchema,
  orderKey: z.string().min(1),
  createdAt: z.iso.datetime(),
  updatedAt: z.iso.datetime(),
})
export type Group = z.infer<typeof GroupSchema>

export const CreateGroupSchema = z.strictObject({
  entityType: EntityTypeSchema,
  name: GroupNameSchema.max(GROUP_NAME_MAX_LENGTH),
})
export type CreateGroup = z.infer<typeof CreateGroupSchema>

export const UpdateGroupSchema = z.strictObject({
  name: GroupNameSchema.max(GROUP_NAME_MAX_LENGTH).optional(),
})
export type UpdateGroup = z.infer<typeof UpdateGroupSchema>
