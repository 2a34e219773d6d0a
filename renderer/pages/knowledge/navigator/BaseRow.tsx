import type { ListedKnowledgeBase } from '@shared/data/knowledge'
import { BookOpenIcon, FolderInputIcon, PencilIcon, Trash2Icon, TriangleAlertIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu, type CommandMenuExtraItem } from '@renderer/command'
import { cn } from '@renderer/components/kit'

import { RowActionsMenu } from '../RowActionsMenu'
import { useKnowledgePage } from '../useKnowledgePage'

export function BaseRow({ base }: { base: ListedKnowledgeBase }) {
  const { t } = useTranslation()
  const { selectedBase, selectBase } = useKnowledgePage()
  const getMenu = useBaseMenu(base)
  const isSelected = base.id === selectedBase?.id
  const hasFailed = base.status === 'failed'
  return (
    <CommandContextMenu location="webcontents.context" getExtraItems={getMenu}>
      <div
        className={cn(
          'group/row flex h-8 items-center rounded-md pr-1',
          isSelected ? 'bg-sidebar-accent' : 'hover:bg-sidebar-accent/60',
        )}
      >
        <button
          type="button"
          aria-current={isSelected ? 'page' : undefined}
          className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-md px-2 text-left text-sm -outline-offset-2"
          onClick={() => selectBase(base.id)}
        >
          {hasFailed ? (
            <TriangleAlertIcon
              size={15}
              className="shrink-0 text-destructive"
              aria-label={t('knowledge.status.failed')}
            />
          ) : (
            <BookOpenIcon size={15} aria-hidden className="shrink-0 text-icon" />
          )}
          <span dir="auto" title={base.name} className="truncate">
            {base.name}
          </span>
        </button>
        <RowActionsMenu name={base.name} getItems={getMenu} />
      </div>
    </CommandContextMenu>
  )
}

function useBaseMenu(base: ListedKnowledgeBase): () => CommandMenuExtraItem[] {
  const { t } = useTranslation()
  const { groups, open, moveBase, deleteBase } = useKnowledgePage()
  const into = (id: string | null, label: string): CommandMenuExtraItem => ({
    type: 'item',
    id: `knowledge.base.move.${id}`,
    label,
    checked: base.groupId === id,
    onSelect: () => void moveBase(base, id),
  })
  return () => [
    {
      type: 'item',
      id: 'knowledge.base.rename',
      label: t('knowledge.context.rename'),
      icon: <PencilIcon aria-hidden />,
      onSelect: () => open({ kind: 'renameBase', base }),
    },
    {
      type: 'submenu',
      id: 'knowledge.base.move',
      label: t('knowledge.context.move'),
      icon: <FolderInputIcon aria-hidden />,
      children: [
        into(null, t('knowledge.groups.ungrouped')),
        ...groups.map(({ id, name }) => into(id, name)),
        { type: 'separator' },
        {
          type: 'item',
          id: 'knowledge.base.move.new',
          label: t('knowledge.groups.add'),
          onSelect: () => open({ kind: 'createGroup', base }),
        },
      ],
    },
    { type: 'separator' },
    {
      type: 'item',
      id: 'knowledge.base.delete',
      label: t('common.delete'),
      icon: <Trash2Icon aria-hidden />,
      destructive: true,
      onSelect: () => void deleteBase(base),
    },
  ]
}
