import type { Assistant } from '@shared/data/assistant'
import {
  CopyIcon,
  LibraryIcon,
  MessageCircleIcon,
  PencilIcon,
  PlusIcon,
  Trash2Icon,
  UploadIcon,
} from 'lucide-react'
import { lazy, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useAssistantMutations, useAssistantsApi } from '@renderer/hooks/assistants'
import { useGroups } from '@renderer/hooks/groups'
import { tellFailure } from '@renderer/services/tellFailure'

import { Button, EmojiAvatar, EmptyState, SegmentedControl, NoResults } from '../../../kit'
import { createAction, type ResolvedAction } from '../../../action-menus'
import { AssistantCreateWizard, openResourceEditDialog } from '../../dialogs'
import { matches } from '../matches'
import { OpenedOnce } from '../OpenedOnce'
import type { ResourceCatalogViewProps } from '../ResourceCatalogView'
import { ResourceCard } from '../ResourceCard'
import { ResourceGrid } from '../ResourceGrid'

const AssistantLibraryDialog = lazy(async () => ({
  default: (await import('./AssistantLibraryDialog')).AssistantLibraryDialog,
}))
const ImportAssistantDialog = lazy(async () => ({
  default: (await import('./ImportAssistantDialog')).ImportAssistantDialog,
}))

const ALL = ''
/** Makes room in a narrow toolbar. */
const spareLabel = '@max-2xl:sr-only'

export function AssistantCatalog({ onOpenConversation, ...frame }: ResourceCatalogViewProps) {
  const { t } = useTranslation()
  const { assistants, isLoading, error, refetch } = useAssistantsApi()
  const { groups } = useGroups('assistant')
  const [search, setSearch] = useState('')
  const [chosenGroup, setChosenGroup] = useState(ALL)
  const [dialog, setDialog] = useState<'create' | 'library' | 'import'>()
  const getActions = useAssistantActions(onOpenConversation)

  const used = groups.filter(({ id }) => assistants.some(({ groupId }) => groupId === id))
  // Its last assistant may have left it.
  const group = used.some(({ id }) => id === chosenGroup) ? chosenGroup : ALL
  const shown = assistants.filter(
    (assistant) =>
      (group === ALL || assistant.groupId === group) &&
      matches(search, assistant.name, assistant.description),
  )
  const dialogProps = (name: typeof dialog) => ({
    open: dialog === name,
    onOpenChange: (isOpen: boolean) => setDialog(isOpen ? name : undefined),
  })
  return (
    <>
      <ResourceGrid
        {...frame}
        isLoading={isLoading}
        error={assistants.length ? undefined : error}
        onRetry={refetch}
        search={search}
        onSearch={setSearch}
        filter={
          used.length > 0 && (
            <SegmentedControl
              size="sm"
              className="max-w-full flex-wrap"
              value={group}
              onValueChange={setChosenGroup}
              options={[{ id: ALL, name: t('common.all') }, ...used].map(({ id, name }) => ({
                value: id,
                label: name,
              }))}
            />
          )
        }
        actions={
          <>
            <Button
              variant="ghost"
              size="sm"
              title={t('library.import_dialog.title')}
              onClick={() => setDialog('import')}
            >
              <UploadIcon aria-hidden />
              <span className={spareLabel}>{t('assistants.presets.import.action')}</span>
            </Button>
            <Button
              variant="outline"
              size="sm"
              title={t('library.assistant_catalog.title')}
              onClick={() => setDialog('library')}
            >
              <LibraryIcon aria-hidden />
              <span className={spareLabel}>{t('library.assistant_catalog.title')}</span>
            </Button>
            <Button variant="outline" size="sm" onClick={() => setDialog('create')}>
              <PlusIcon aria-hidden />
              {t('library.type.assistant')}
            </Button>
          </>
        }
        empty={
          assistants.length ? (
            <EmptyState preset="no-result" title={<NoResults />} />
          ) : (
            <EmptyState
              preset="no-resource"
              title={t('library.assistant_catalog.empty')}
              description={t('library.assistant_catalog.empty_help')}
              actionLabel={t('library.assistant_catalog.title')}
              onAction={() => setDialog('library')}
            />
          )
        }
      >
        {shown.map((assistant) => (
          <ResourceCard
            key={assistant.id}
            icon={<EmojiAvatar size={36}>{assistant.emoji}</EmojiAvatar>}
            name={assistant.name}
            description={assistant.description}
            footer={assistant.modelName}
            onOpen={() => openResourceEditDialog({ kind: 'assistant', id: assistant.id })}
            getActions={() => getActions(assistant)}
          />
        ))}
      </ResourceGrid>
      <AssistantCreateWizard {...dialogProps('create')} onCreated={() => {}} />
      <OpenedOnce open={dialog === 'library'}>
        <AssistantLibraryDialog {...dialogProps('library')} onOpenAssistantChat={onOpenConversation} />
      </OpenedOnce>
      <OpenedOnce open={dialog === 'import'}>
        <ImportAssistantDialog {...dialogProps('import')} />
      </OpenedOnce>
    </>
  )
}

function useAssistantActions(onOpenConversation: ResourceCatalogViewProps['onOpenConversation']) {
  const { t } = useTranslation()
  const { createAssistant, deleteAssistant } = useAssistantMutations()
  const duplicate = async ({
    name,
    prompt,
    emoji,
    description,
    modelId,
    settings,
    mcpServerIds,
    knowledgeBaseIds,
    groupId,
  }: Assistant) => {
    const copied = { prompt, emoji, description, modelId, settings, mcpServerIds, knowledgeBaseIds, groupId }
    await createAssistant({ name: t('library.duplicate_name', { name }), ...copied }).catch(tellFailure)
  }
  return (assistant: Assistant): ResolvedAction[] => [
    ...(onOpenConversation
      ? [
          createAction({
            id: 'open',
            label: t('library.assistant_catalog.go_to_chat'),
            icon: <MessageCircleIcon aria-hidden />,
            run: () => onOpenConversation(assistant.id),
          }),
        ]
      : []),
    createAction({
      id: 'edit',
      label: t('common.edit'),
      icon: <PencilIcon aria-hidden />,
      run: () => openResourceEditDialog({ kind: 'assistant', id: assistant.id }),
    }),
    createAction({
      id: 'duplicate',
      label: t('library.action.duplicate'),
      icon: <CopyIcon aria-hidden />,
      run: () => duplicate(assistant),
    }),
    createAction({
      id: 'delete',
      label: t('common.delete'),
      icon: <Trash2Icon aria-hidden />,
      group: 'danger',
      danger: true,
      confirm: {
        title: t('common.delete_question', { name: assistant.name }),
        description: t('assistants.delete.content'),
        confirmText: t('common.delete'),
        destructive: true,
      },
      run: () => deleteAssistant(assistant.id),
    }),
  ]
}
