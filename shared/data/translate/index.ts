import { z } from 'zod'

import { type LangCode, PersistedLangCodeSchema } from '../preference/preferenceTypes'

export * from './languages'

/** A language that texts can be translated into. */
export interface TranslateLanguage {
  langCode: LangCode
  /** Name of the language, which is also inserted into the prompt. */
  value: string
  emoji: string
  createdAt: string
  updatedAt: string
}

export const CreateTranslateLanguageSchema = z.strictObject({
  langCode: z.string().trim().toLowerCase().pipe(PersistedLangCodeSchema),
  value: z.string().trim().min(1),
  emoji: z.string(),
})
export type CreateTranslateLanguage = z.input<typeof CreateTranslateLanguageSchema>

export const UpdateTranslateLanguageSchema = CreateTranslateLanguageSchema.omit({ langCode: true }).partial()
export type UpdateTranslateLanguage = z.infer<typeof UpdateTranslateLanguageSchema>

/** An entry in the history of translations. */
export interface TranslateHistory {
  id: string
  sourceText: string
  targetText: string
  /** Null: not detected. */
  sourceLanguage: LangCode | null
  targetLanguage: LangCode | null
  star: boolean
  createdAt: string
  updatedAt: string
}

export const CreateTranslateHistorySchema = z.strictObject({
  sourceText: z.string(),
  targetText: z.string(),
  sourceLanguage: PersistedLangCodeSchema.nullish(),
  targetLanguage: PersistedLangCodeSchema.nullish(),
})
export type CreateTranslateHistory = z.infer<typeof CreateTranslateHistorySchema>

export const UpdateTranslateHistorySchema = CreateTranslateHistorySchema.extend({
  star: z.boolean(),
}).partial()
export type UpdateTranslateHistory = z.infer<typeof UpdateTranslateHistorySchema>
