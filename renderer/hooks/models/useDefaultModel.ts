import type { Model } from '@shared/data/model'

import { preferenceService } from '@renderer/services/PreferenceService'

import { useMultiplePreferences } from '../usePreference'
import { useModelById } from './useModels'

const keys = {
  chat: 'chat.default_model_id',
  quick: 'feature.quick_assistant.model_id',
  translate: 'feature.translate.model_id',
  painting: 'feature.paintings.default_model_id',
} as const

type Chosen = Pick<Model, 'id'>

/** The default models, for everything for which the user hasn't chosen another. */
export function useDefaultModel({ enabled = true }: { enabled?: boolean } = {}) {
  const [ids] = useMultiplePreferences(keys)
  const read = (id: Model['id'] | null) => (enabled ? id : null)
  // Quick assistant and translation share the chat model until they have their own.
  const { model: defaultModel } = useModelById(read(ids.chat))
  const { model: quickModel } = useModelById(read(ids.quick ?? ids.chat))
  const { model: translateModel } = useModelById(read(ids.translate ?? ids.chat))
  const { model: paintingModel } = useModelById(read(ids.painting))
  return { defaultModel, quickModel, translateModel, paintingModel, ...setters }
}

const setterOf =
  (key: (typeof keys)[keyof typeof keys]) =>
  ({ id }: Chosen): Promise<void> =>
    preferenceService.set(key, id)

const setters = {
  /** Sets the default model of chats. Quick assistant and translation get it too if they have none, or if forced. */
  async setDefaultModel(model: Chosen, { forceCascade = false }: { forceCascade?: boolean } = {}) {
    await setterOf(keys.chat)(model)
    const followers = [keys.quick, keys.translate].filter(
      (key) => forceCascade || !preferenceService.peek(key),
    )
    await Promise.all(followers.map((key) => setterOf(key)(model)))
  },
  setQuickModel: setterOf(keys.quick),
  setTranslateModel: setterOf(keys.translate),
  setPaintingModel: setterOf(keys.painting),
}
