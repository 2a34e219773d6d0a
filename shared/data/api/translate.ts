import { z } from 'zod'

import {
  CreateTranslateHistorySchema,
  CreateTranslateLanguageSchema,
  type TranslateHistory,
  type TranslateLanguage,
  UpdateTranslateHistorySchema,
  UpdateTranslateLanguageSchema,
} from '../translate'
import { answer, type ApiTable, type CursorPage, nothing } from './define'

export const translateApi = {
  '/translate/languages': {
    GET: { response: answer<TranslateLanguage[]>() },
    POST: { body: CreateTranslateLanguageSchema, response: answer<TranslateLanguage>() },
  },
  '/translate/languages/:langCode': {
    PATCH: { body: UpdateTranslateLanguageSchema, response: answer<TranslateLanguage>() },
    DELETE: { response: nothing },
  },
  '/translate/histories': {
    GET: {
      query: z.object({
        /** Text to find in the original or the translation, in any letter case. */
        search: z.string().optional(),
        /** True: only starred ones. */
        star: z.boolean().optional(),
        limit: z.int().positive().max(200).default(20),
        cursor: z.string().optional(),
      }),
      response: answer<CursorPage<TranslateHistory> & { total: number }>(),
    },
    POST: { body: CreateTranslateHistorySchema, response: answer<TranslateHistory>() },
    /** Deletes the whole history, starred entries too. */
    DELETE: { response: nothing },
  },
  '/translate/histories/:id': {
    PATCH: { body: UpdateTranslateHistorySchema, response: answer<TranslateHistory>() },
    DELETE: { response: nothing },
  },
} satisfies ApiTable
