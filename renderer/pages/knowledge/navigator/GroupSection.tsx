import type { Group } from '@shared/data/group'
import { ChevronRightIcon, PencilIcon, PlusIcon, Trash2Icon } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu, type CommandMenuExtraItem } from '@renderer/command'
import { cn } from '@renderer/components/kit'

import { RowActionsMenu } from '../RowActionsMenu'
import { useKnowledgePage } from '../useKnowledgePage'

interface GroupSectionProps {
  /** Stands where there is no group with a name of its own. */
  label: string
  group: Group | undefined
  isOpen: boolean
  onToggle: () => void
  children: ReactNode
}

export function GroupSection({ label, group, isOpen, onToggle, children }: GroupSectionProps) {
  const id = useId()
  const getMenu = useGroupMenu(group)
  const heading = (
    <div className="group/row flex h-8 items-center rounded-md pr-1">
      <button
        type="button"
        data-ui="knowledge.base-navigator-section-trigger"
        aria-expanded={isOpen}
        aria-controls={id}
        className="flex h-full min-w-0 flex-1 items-center gap-1 px-1 text-left text-xs text-foreground-tertiary"
        onClick={onToggle}
      >
        <ChevronRightIcon
          aria-hidden
          size={13}
          className={cn('shrink-0 motion-safe:transition-transform', isOpen && 'rotate-90')}
        />
        <span dir="auto" className="truncate">
          {group?.name ?? label}
        </span>
      </button>
      {getMenu && <RowActionsMenu name={group!.name} getItems={getMenu} />}
    </div>
  )
  return (
    <section className="mt-1 first:mt-0">
      {getMenu ? (
        <CommandContextMenu location="webcontents.context" getExtraItems={getMenu}>
          {heading}
        </CommandContextMenu>
      ) : (
        heading
      )}
      <div id={id} hidden={!isOpen}>
        {children}
      </div>
    </section>
  )
}

function useGroupMenu(group: Group | undefined): (() => CommandMenuExtraItem[]) | undefined {
  const { t } = useTranslation()
  const { open, deleteGroup } = useKnowledgePage()
  if (!group) return undefined
  return () => [
    {
      type: 'item',
      id: 'knowledge.group.create-base',
      label: t('knowledge.add.title'),
      icon: <PlusIcon aria-hidden />,
      onSelect: () => open({ kind: 'createBase', groupId: group.id }),
    },
    {
      type: 'item',
      id: 'knowledge.group.rename',
      label: t('knowledge.groups.rename'),
      icon: <PencilIcon aria-hidden />,
      onSelect: () => open({ kind: 'renameGroup', group }),
    },
    { type: 'separator' },
    {
      type: 'item',
      id: 'knowledge.group.delete',
      label: t('common.delete'),
      icon: <Trash2Icon aria-hidden />,
      destructive: true,
      onSelect: () => void deleteGroup(group),
    },
  ]
}
