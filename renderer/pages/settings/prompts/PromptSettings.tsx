import type { Prompt } from '@shared/data/prompt'
import { PencilIcon, PlusIcon, Trash2Icon } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { PromptEditDialog } from '@renderer/components/assistants/dialogs'
import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { Button, EmptyState, IconButton, popup, ReorderableList } from '@renderer/components/kit'
import { SettingsContentColumn } from '@renderer/components/settings'
import { usePromptMutations, usePrompts } from '@renderer/hooks/prompts'
import { useReorder } from '@renderer/hooks/reorder'
import { labelled } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

/** The texts that the user keeps to use again, in the order in which the composer offers them. */
export function PromptSettings() {
  const { t } = useTranslation()
  const { prompts, isLoading, error, refetch } = usePrompts()
  const { deletePrompt } = usePromptMutations()
  const { applyReorderedList } = useReorder<Prompt>('/prompts', { query: {} })
  const [edited, setEdited] = useState<Prompt | 'new'>()

  const remove = async ({ id }: Prompt) => {
    const isSure = await popup.confirmDeletion({
      title: t('settings.prompts.delete'),
      content: t('settings.prompts.deleteConfirm'),
    })
    if (isSure) await deletePrompt(id).catch(tellFailure)
  }
  return (
    <SettingsContentColumn
      title={t('settings.prompts.title')}
      actions={
        <Button size="sm" variant="outline" onClick={() => setEdited('new')}>
          <PlusIcon aria-hidden />
          {t('settings.prompts.add')}
        </Button>
      }
    >
      {error && !prompts.length ? (
        <ReadFailure error={error} onRetry={refetch} />
      ) : prompts.length > 0 ? (
        <div className="overflow-hidden rounded-xl border bg-card">
          <ReorderableList
            items={[...prompts]}
            getId={({ id }) => id}
            nameOf={({ title }) => title}
            onReorder={applyReorderedList}
            onReorderError={tellFailure}
            gap={0}
            renderItem={(prompt) => (
              <PromptRow
                prompt={prompt}
                onEdit={() => setEdited(prompt)}
                onRemove={() => void remove(prompt)}
              />
            )}
          />
        </div>
      ) : (
        !isLoading && (
          <EmptyState
            compact
            title={t('settings.prompts.empty')}
            description={t('settings.prompts.empty_help')}
          />
        )
      )}
      <PromptEditDialog
        open={edited !== undefined}
        onOpenChange={(isOpen) => isOpen || setEdited(undefined)}
        prompt={edited === 'new' ? undefined : edited}
      />
    </SettingsContentColumn>
  )
}

interface PromptRowProps {
  prompt: Prompt
  onEdit: () => void
  onRemove: () => void
}

function PromptRow({ prompt: { title, content }, onEdit, onRemove }: PromptRowProps) {
  const { t } = useTranslation()
  return (
    <div className="group/row flex min-h-12 items-center gap-1 border-b bg-card px-4 py-2">
      <button type="button" className="min-w-0 flex-1 text-left" onClick={onEdit}>
        <span className="block truncate text-sm">{title}</span>
        <span className="block truncate text-xs text-muted-foreground">{content.slice(0, 200)}</span>
      </button>
      <RowButton label={labelled(t('common.edit'), title)} onClick={onEdit}>
        <PencilIcon aria-hidden />
      </RowButton>
      <RowButton label={labelled(t('common.delete'), title)} onClick={onRemove}>
        <Trash2Icon aria-hidden />
      </RowButton>
    </div>
  )
}

const RowButton = ({
  label,
  onClick,
  children,
}: {
  label: string
  onClick: () => void
  children: ReactNode
}) => (
  <IconButton
    label={label}
    className="opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100"
    onClick={onClick}
  >
    {children}
  </IconButton>
)
