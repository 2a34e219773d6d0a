import { LOCAL_EMBEDDING_UNIQUE_MODEL_ID, LOCAL_MODEL_SIZES } from '@shared/data/localModel'
import { isEmbeddingModel, type Model, type UniqueModelId } from '@shared/data/model'
import { LOCAL_EMBEDDING_PROVIDER_ID } from '@shared/data/provider'
import type { ComponentProps } from 'react'
import { useTranslation } from 'react-i18next'

import { popup } from '@renderer/components/kit'
import { useLocalModel } from '@renderer/hooks/localModels'
import { formatFileSize, withNote } from '@renderer/i18n/formats'
import { telling } from '@renderer/services/tellFailure'

import { KnowledgeModelSelect } from './KnowledgeModelSelect'

const LOCAL_EMBEDDING_PRIORITIZED_PROVIDER_IDS = [LOCAL_EMBEDDING_PROVIDER_ID]

/** One that a service runs, not this computer. */
export const isServiceModel = (model: Model): boolean =>
  isEmbeddingModel(model) && model.providerId !== LOCAL_EMBEDDING_PROVIDER_ID

/** A model that embeds. The one of this computer comes first, and is downloaded when it is chosen. */
export function KnowledgeEmbeddingModelSelect({
  onChange,
  ...rest
}: Omit<ComponentProps<typeof KnowledgeModelSelect>, 'filter' | 'prioritizedProviderIds'>) {
  const { t } = useTranslation()
  const { status, isStatusResolved, download } = useLocalModel('embedding')
  const isOffered = isStatusResolved && status !== 'unsupported'

  const choose = async (modelId: UniqueModelId | null) => {
    const isHere = status === 'ready' || status === 'downloading'
    if (modelId !== LOCAL_EMBEDDING_UNIQUE_MODEL_ID || isHere) return onChange(modelId)
    const isWanted = await popup.confirm({
      title: t('knowledge.rag.download_local_embedding'),
      content: t('settings.dependencies.localModels.embedding.subtitle'),
      okText: withNote(
        t('settings.dependencies.localModels.download'),
        formatFileSize(LOCAL_MODEL_SIZES.embedding),
      ),
      cancelText: t('common.cancel'),
    })
    if (!isWanted) return
    onChange(modelId)
    await telling(download, 'knowledge.rag.download_local_embedding_failed')()
  }
  return (
    <KnowledgeModelSelect
      {...rest}
      filter={isOffered ? isEmbeddingModel : isServiceModel}
      prioritizedProviderIds={LOCAL_EMBEDDING_PRIORITIZED_PROVIDER_IDS}
      onChange={(modelId) => void choose(modelId)}
    />
  )
}
