import type { Group } from '@shared/data/group'
import type { KnowledgeBase, ListedKnowledgeBase } from '@shared/data/knowledge'
import { createContext, type ReactNode, use, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { popup } from '@renderer/components/kit'
import { useQuery } from '@renderer/hooks/dataApi'
import { useGroupMutations, useGroups } from '@renderer/hooks/groups'
import { useDeleteKnowledgeBase, useUpdateKnowledgeBase } from '@renderer/hooks/knowledge'
import { telling } from '@renderer/services/tellFailure'
import { readKnowledgeBaseId, urlForKnowledgeBase } from '@renderer/shell/navigation/knowledgeRoute'
import { useRouteSearch, useTabNavigate } from '@renderer/shell/tabs/useRoute'

/** A dialog of the page, with what it starts from. */
type KnowledgeDialog =
  | { kind: 'createBase'; groupId?: string }
  /** `embeddingModelId`: the new base shall have this one; absent: that of the old base. */
  | { kind: 'restoreBase'; base: KnowledgeBase; embeddingModelId?: string | null }
  | { kind: 'renameBase'; base: KnowledgeBase }
  /** The base moves into the new group. */
  | { kind: 'createGroup'; base?: KnowledgeBase }
  | { kind: 'renameGroup'; group: Group }

export interface KnowledgeFilePreview {
  fileName: string
  filePath: string
}

const NO_BASES: readonly ListedKnowledgeBase[] = Object.freeze([])

/** What all parts of the page share: the bases, which one is open, and what can be done with them. */
function useController() {
  const { t } = useTranslation()
  const list = useQuery('/knowledge-bases', { query: { sortBy: 'name', sortOrder: 'asc', limit: 1000 } })
  const { groups } = useGroups('knowledge')
  const groupMutations = useGroupMutations('knowledge', { refreshOnDelete: ['/knowledge-bases'] })
  const { updateBase } = useUpdateKnowledgeBase()
  const { deleteBase } = useDeleteKnowledgeBase()
  const [dialog, setDialog] = useState<KnowledgeDialog>()
  const [preview, setPreview] = useState<{ baseId: string | undefined; file: KnowledgeFilePreview }>()
  const wishedId = useRouteSearch(readKnowledgeBaseId)
  const navigate = useTabNavigate()
  const bases = list.data?.items ?? NO_BASES
  const selectedBase = bases.find(({ id }) => id === wishedId) ?? bases[0]

  const confirmDeletion = (name: string, content: string) =>
    popup.confirmDeletion({
      title: t('common.delete_question', { name }),
      content,
    })

  return {
    bases,
    groups,
    isLoading: list.isLoading,
    error: list.error,
    refresh: list.refetch,
    selectedBase,
    selectBase: (id: string) => navigate(urlForKnowledgeBase(id), { replace: true }),

    dialog,
    open: setDialog,
    closeDialog: () => setDialog(undefined),
    // The search may lead to another base meanwhile.
    filePreview: preview?.baseId === selectedBase?.id ? preview?.file : undefined,
    setFilePreview: (file?: KnowledgeFilePreview) => setPreview(file && { baseId: selectedBase?.id, file }),

    groupMutations,
    moveBase: ({ id }: KnowledgeBase, groupId: string | null) =>
      telling(() => updateBase(id, { groupId }), 'knowledge.error.failed_to_edit')(),
    async deleteBase({ id, name }: KnowledgeBase) {
      const isSure = await confirmDeletion(name, t('knowledge.delete.content'))
      if (isSure) await telling(deleteBase, 'common.delete_failed')(id)
    },
    async deleteGroup({ id, name }: Group) {
      const content = t('knowledge.groups.delete_content')
      const isSure = await confirmDeletion(name, content)
      if (isSure) await telling(groupMutations.deleteGroup, 'common.delete_failed')(id)
    },
  }
}

const KnowledgePageContext = createContext<ReturnType<typeof useController> | undefined>(undefined)

export function KnowledgePageProvider({ children }: { children: ReactNode }) {
  return <KnowledgePageContext value={useController()}>{children}</KnowledgePageContext>
}

export function useKnowledgePage() {
  const controller = use(KnowledgePageContext)
  if (!controller) throw new Error('useKnowledgePage works only inside the knowledge page')
  return controller
}
