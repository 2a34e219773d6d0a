import { z } from 'zod'

import {
  type ContentSearchResult,
  ContentSourceSchema,
  type EntitySearchResult,
  SearchedEntitySchema,
} from '../search'
import { answer, type ApiTable } from './define'

const time = z.iso.datetime({ offset: true })
const limit = z.int().positive()

export const searchApi = {
  /** Finds messages by their text. */
  '/search/messages': {
    GET: {
      query: z.object({
        q: z.string(),
        /** Absent: all. */
        sources: z.array(ContentSourceSchema).optional(),
        topicId: z.string().optional(),
        sessionId: z.string().optional(),
        createdAtFrom: time.optional(),
        limitPerSource: limit.optional(),
        cursors: z.partialRecord(ContentSourceSchema, z.string().optional()).optional(),
      }),
      response: answer<ContentSearchResult>(),
    },
  },
  /** Finds assistants, agents, topics, sessions and knowledge bases by their names. */
  '/search/entities': {
    GET: {
      query: z.object({
        q: z.string(),
        /** Absent: all. */
        types: z.array(SearchedEntitySchema).optional(),
        updatedAtFrom: time.optional(),
        limitPerType: limit.optional(),
      }),
      response: answer<EntitySearchResult>(),
    },
  },
} satisfies ApiTable
