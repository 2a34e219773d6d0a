import { LibraryIcon, PencilIcon, PlusIcon } from 'lucide-react'
import { type ComponentProps, lazy, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useAssistants } from '@renderer/hooks/assistants'
import { useGroups } from '@renderer/hooks/groups'
import { usePins } from '@renderer/hooks/pins'

import { AssistantCreateWizard } from '../dialogs/AssistantCreateWizard'
import { openResourceEditDialog } from '../dialogs/editTarget'
import { OpenedOnce } from '../library/OpenedOnce'
import { type ResourceOption, ResourceSelector } from './ResourceSelector'
import { pinnedFirst, ResourceRowActions } from './rows'

const AssistantLibraryDialog = lazy(async () => ({
  default: (await import('../library/assistants/AssistantLibraryDialog')).AssistantLibraryDialog,
}))

export interface EntitySelectorProps extends Pick<
  ComponentProps<typeof ResourceSelector>,
  'trigger' | 'side' | 'align' | 'mountStrategy' | 'onOpenChange'
> {
  value: string | null | undefined
  onChange: (id: string) => void
  /** Stand above the others. */
  extraItems?: readonly ResourceOption[]
  /** False: it only chooses. */
  canCreate?: boolean
}

interface AssistantSelectorProps extends EntitySelectorProps {
  /** Takes one that was just made or comes from the library; without it that one is chosen like any other. */
  onStartWith?: (id: string) => void
}

/** Chooses an assistant, or makes one and chooses that. */
export function AssistantSelector({
  value,
  onChange,
  onStartWith = onChange,
  extraItems = [],
  canCreate = true,
  onOpenChange,
  ...frame
}: AssistantSelectorProps) {
  const { t } = useTranslation()
  const [isCreating, setIsCreating] = useState(false)
  const [isLibraryOpen, setIsLibraryOpen] = useState(false)
  const { assistants, isLoading } = useAssistants()
  const { groups } = useGroups('assistant')
  const { pinnedIds, togglePinSoon } = usePins('assistant')
  const groupNames = new Map(groups.map(({ id, name }) => [id, name]))
  const options = pinnedFirst(assistants, pinnedIds).map(({ id, name, emoji, groupId }) => ({
    id,
    name,
    emoji,
    groupName: groupNames.get(groupId ?? ''),
  }))
  return (
    <>
      <ResourceSelector
        {...frame}
        label={t('common.assistant')}
        options={[...extraItems, ...options]}
        value={value}
        isLoading={isLoading}
        onSelect={onChange}
        onOpenChange={onOpenChange}
        renderActions={({ id }, close) =>
          canCreate && assistants.some((assistant) => assistant.id === id) ? (
            <ResourceRowActions
              isPinned={pinnedIds.includes(id)}
              onTogglePin={() => togglePinSoon(id)}
              onEdit={() => {
                close()
                openResourceEditDialog({ kind: 'assistant', id })
              }}
            />
          ) : null
        }
        bottomActions={
          canCreate
            ? [
                ...(assistants.some(({ id }) => id === value)
                  ? [
                      {
                        icon: <PencilIcon aria-hidden />,
                        label: t('assistants.edit.title'),
                        onClick: () => openResourceEditDialog({ kind: 'assistant', id: value! }),
                      },
                    ]
                  : []),
                {
                  icon: <LibraryIcon aria-hidden />,
                  label: t('library.assistant_catalog.title'),
                  onClick: () => setIsLibraryOpen(true),
                },
                {
                  icon: <PlusIcon aria-hidden />,
                  label: t('library.type.assistant'),
                  onClick: () => setIsCreating(true),
                },
              ]
            : []
        }
      />
      <AssistantCreateWizard
        open={isCreating}
        onOpenChange={setIsCreating}
        onCreated={({ id }) => onStartWith(id)}
      />
      <OpenedOnce open={isLibraryOpen}>
        <AssistantLibraryDialog
          open={isLibraryOpen}
          onOpenChange={setIsLibraryOpen}
          onAssistantAdded={(id) => {
            setIsLibraryOpen(false)
            onStartWith(id)
          }}
          onOpenAssistantChat={onStartWith}
        />
      </OpenedOnce>
    </>
  )
}
