import { type Model, MODELS_DELETE_MAX_IDS, type UniqueModelId } from '@shared/data/model'
import { useCallback } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { useModelMutations } from '@renderer/hooks/models'
import { formatList } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

import { deleteModelsSkippingDefaults, getModelOperationErrorMessage } from './deleteModels'

/** The words for whatever goes wrong with models. */
export function useModelErrorMessage(): (error: unknown) => string {
  const { t } = useTranslation()
  return useCallback(
    (error) =>
      getModelOperationErrorMessage(error, {
        modelInUseByKnowledgeBase: t('settings.models.delete_in_use_knowledge'),
        modelInUseAsDefault: t('settings.models.delete_in_use_default'),
        fallback: t('settings.models.manage.operation_failed'),
      }),
    [t],
  )
}

/** Removes models, and says which of them stayed and why. Answers whether all that could go are gone. */
export function useModelDeletion(): (models: readonly Pick<Model, 'id' | 'name'>[]) => Promise<boolean> {
  const { t } = useTranslation()
  const { deleteModels } = useModelMutations()
  const getMessage = useModelErrorMessage()
  return useCallback(
    async (models) => {
      try {
        const skipped = new Set<UniqueModelId>()
        for (let start = 0; start < models.length; start += MODELS_DELETE_MAX_IDS) {
          const ids = models.slice(start, start + MODELS_DELETE_MAX_IDS).map(({ id }) => id)
          const kept = await deleteModelsSkippingDefaults(ids, deleteModels)
          kept.forEach((id) => skipped.add(id))
        }
        if (skipped.size > 0) {
          const names = models.flatMap(({ id, name }) => (skipped.has(id) ? name : []))
          toast.warning({
            title: t('settings.models.kept', { names: formatList(names) }),
            description: t('settings.models.delete_in_use_default'),
          })
        }
        return true
      } catch (error) {
        tellFailure(new Error(getMessage(error), { cause: error }))
        return false
      }
    },
    [deleteModels, getMessage, t],
  )
}
