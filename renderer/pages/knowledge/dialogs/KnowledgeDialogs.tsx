import { useTranslation } from 'react-i18next'

import { CreateGroupDialog, say, toast } from '@renderer/components/kit'
import {
  useCreateKnowledgeBase,
  useRestoreKnowledgeBase,
  useUpdateKnowledgeBase,
} from '@renderer/hooks/knowledge'
import { useModels } from '@renderer/hooks/models'
import { useProviders } from '@renderer/hooks/providers'

import { isServiceModel } from '../KnowledgeEmbeddingModelSelect'
import { useKnowledgePage } from '../useKnowledgePage'
import { KnowledgeBaseDialog } from './KnowledgeBaseDialog'
import { KnowledgeEntityNameDialog } from './KnowledgeEntityNameDialog'
import { nextFreeName } from './nextFreeName'

/** The open dialog of the page, if any; each opening starts afresh. */
export function KnowledgeDialogs() {
  const { t } = useTranslation()
  const { bases, dialog, closeDialog, groupMutations, moveBase, selectBase } = useKnowledgePage()
  const { updateBase } = useUpdateKnowledgeBase()
  const { createBase } = useCreateKnowledgeBase()
  const { restoreBase } = useRestoreKnowledgeBase()

  const { models } = useModels({ enabled: true })
  const { providers } = useProviders({ enabled: true })

  switch (dialog?.kind) {
    case 'createBase': {
      // Who chose a model once wants it again, or none again.
      const earlier = bases.find((base) => base.status !== 'failed')
      const offered = models.find(
        (model) => isServiceModel(model) && providers.some(({ id }) => id === model.providerId),
      )
      const embeddingModelId = (earlier ? earlier.embeddingModelId : offered?.id) ?? null
      return (
        <KnowledgeBaseDialog
          title={t('knowledge.add.title')}
          submitLabel={t('common.add')}
          initial={{ name: '', groupId: dialog.groupId ?? null, embeddingModelId }}
          hasGroup
          onSubmit={async ({ name, groupId, embeddingModelId: modelId, dimensions }) => {
            const created = await createBase({
              name,
              groupId: groupId ?? undefined,
              embeddingModelId: modelId ?? undefined,
              dimensions: dimensions ?? undefined,
            })
            selectBase(created.id)
            // The keyboard goes back to the button, and others see which base is open now.
            say(created.name)
          }}
          onClose={closeDialog}
        />
      )
    }
    case 'restoreBase': {
      const { base, embeddingModelId = base.embeddingModelId } = dialog
      const names = bases.map(({ name }) => name)
      return (
        <KnowledgeBaseDialog
          {...(base.status === 'failed'
            ? {
                title: t('knowledge.restore.title'),
                description: t('knowledge.restore.description'),
                submitLabel: t('knowledge.restore.action'),
              }
            : {
                title: t('knowledge.add.title'),
                description: t('knowledge.restore.for_other_model'),
                submitLabel: t('common.add'),
              })}
          initial={{ name: nextFreeName(base.name, names), groupId: base.groupId, embeddingModelId }}
          onSubmit={async ({ name, embeddingModelId: modelId, dimensions }) => {
            const request = { sourceBaseId: base.id, name, embeddingModelId: modelId, dimensions }
            const restored = await restoreBase(request)
            selectBase(restored.base.id)
            const count = restored.skippedMissingSourceCount
            if (count > 0) toast.warning(t('knowledge.restore.skipped', { count }))
          }}
          onClose={closeDialog}
        />
      )
    }
    case 'renameBase':
      return (
        <KnowledgeEntityNameDialog
          title={t('knowledge.rename_title')}
          submitLabel={t('knowledge.context.rename')}
          initialName={dialog.base.name}
          submitErrorMessage={t('knowledge.error.failed_to_edit')}
          namePlaceholder={t('common.name')}
          nameRequiredMessage={t('knowledge.name_required')}
          onSubmit={(name) => updateBase(dialog.base.id, { name })}
          onClose={closeDialog}
        />
      )
    case 'renameGroup':
      return (
        <KnowledgeEntityNameDialog
          title={t('knowledge.groups.rename_title')}
          submitLabel={t('knowledge.groups.rename')}
          initialName={dialog.group.name}
          submitErrorMessage={t('knowledge.groups.error.failed_to_update')}
          namePlaceholder={t('knowledge.groups.name_placeholder')}
          nameRequiredMessage={t('knowledge.groups.name_required')}
          onSubmit={(name) => groupMutations.updateGroup(dialog.group.id, { name })}
          onClose={closeDialog}
        />
      )
    case 'createGroup':
      return (
        <CreateGroupDialog
          open
          title={t('knowledge.groups.add')}
          submitLabel={t('common.add')}
          errorMessage={t('knowledge.groups.error.failed_to_create')}
          namePlaceholder={t('knowledge.groups.name_placeholder')}
          nameRequiredMessage={t('knowledge.groups.name_required')}
          onOpenChange={closeDialog}
          onCreate={async (name) => {
            const group = await groupMutations.createGroup(name)
            closeDialog()
            if (dialog.base) await moveBase(dialog.base, group.id)
          }}
        />
      )
    default:
      return null
  }
}
