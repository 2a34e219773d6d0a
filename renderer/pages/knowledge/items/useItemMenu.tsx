import { AbsoluteFilePathSchema } from '@shared/data/file'
import { getKnowledgeItemDisplayTitle, type KnowledgeItem } from '@shared/data/knowledge'
import { EyeIcon, RotateCwIcon, ScissorsLineDashedIcon, Trash2Icon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import type { CommandMenuExtraItem } from '@renderer/command'
import { popup, toast } from '@renderer/components/kit'
import { useDeleteKnowledgeItem, useReindexKnowledgeItem } from '@renderer/hooks/knowledge'
import { telling } from '@renderer/services/tellFailure'

import { useKnowledgePage } from '../useKnowledgePage'
import { usePreviewKnowledgeSource } from './usePreviewKnowledgeSource'

/** What the detail can show of one item. */
export type ItemViewKind = 'chunks' | 'note'

interface ItemMenuOptions {
  /** False: the base takes nothing in. */
  canAdd: boolean
  onOpenView: (kind: ItemViewKind, item: KnowledgeItem) => void
}

export function useItemMenu(baseId: string, { canAdd, onOpenView }: ItemMenuOptions) {
  const { t } = useTranslation()
  const { setFilePreview } = useKnowledgePage()
  const { deleteItem } = useDeleteKnowledgeItem(baseId)
  const { reindexItem } = useReindexKnowledgeItem(baseId)
  const { previewSource } = usePreviewKnowledgeSource({
    onPreviewFile: setFilePreview,
    navigationKey: baseId,
  })

  const remove = async (item: KnowledgeItem) => {
    const isSure = await popup.confirmDeletion({
      title: t('common.delete_question', { name: getKnowledgeItemDisplayTitle(item) }),
      // Of a web page there is no file that could stay.
      content: item.type === 'url' ? undefined : t('knowledge.data_source.delete_content'),
    })
    if (isSure) await telling(deleteItem)(item)
  }
  const reindex = async (item: KnowledgeItem) => {
    const reason = await findWhyUnchanged(item)
    // Nobody can look again what is in a folder that is gone.
    if (!reason || item.type !== 'directory') await reindexItem(item)
    if (reason) toast.info(t(reason))
  }
  const getMenu = (item: KnowledgeItem): CommandMenuExtraItem[] => [
    {
      type: 'item',
      id: 'knowledge.item.preview',
      label: t('knowledge.data_source.actions.preview_source'),
      icon: <EyeIcon aria-hidden />,
      onSelect: () => void previewSource(item),
    },
    ...(item.type === 'directory'
      ? []
      : [
          {
            type: 'item' as const,
            id: 'knowledge.item.chunks',
            label: t('knowledge.data_source.actions.view_chunks'),
            icon: <ScissorsLineDashedIcon aria-hidden />,
            enabled: item.status === 'completed',
            onSelect: () => onOpenView('chunks', item),
          },
        ]),
    {
      type: 'item',
      id: 'knowledge.item.reindex',
      label: t('knowledge.data_source.actions.reindex'),
      icon: <RotateCwIcon aria-hidden />,
      // One that is still being read can't begin anew.
      enabled: canAdd && (item.status === 'completed' || item.status === 'failed'),
      onSelect: () => void telling(reindex)(item),
    },
    { type: 'separator' },
    {
      type: 'item',
      id: 'knowledge.item.delete',
      label: t('common.delete'),
      icon: <Trash2Icon aria-hidden />,
      destructive: true,
      onSelect: () => void remove(item),
    },
  ]
  return { getMenu, preview: previewSource }
}

/** Whoever has an item indexed anew may expect newer words than the base can get. */
async function findWhyUnchanged({ type, data }: KnowledgeItem): Promise<string | undefined> {
  if (type === 'url') return data.relativePath && 'knowledge.data_source.reindexed.saved_page'
  const isOnDisk = AbsoluteFilePathSchema.safeParse(data.source).success
  if (!isOnDisk || (await window.api.file.get(data.source))) return undefined
  return 'knowledge.data_source.reindexed.source_gone'
}
