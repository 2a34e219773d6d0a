import type { Prompt } from '@shared/data/prompt'
import { PencilIcon, PlusIcon, Trash2Icon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  createPopup,
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  popup,
  type PopupComponentProps,
  Skeleton,
} from '@renderer/components/kit'
import { useMutation, useQuery } from '@renderer/hooks/dataApi'
import { labelled } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

import { PromptForm } from '../../assistants/dialogs'

/** The texts that the user keeps, to be changed and added to. */
export const PromptsPopup = createPopup(PromptsDialog)

/** `isFirst`: there is none yet, so it begins with a new one. */
function PromptsDialog({ isFirst, open, resolve }: PopupComponentProps<void> & { isFirst?: boolean }) {
  const { t } = useTranslation()
  const [edited, setEdited] = useState<Prompt | 'new' | undefined>(isFirst ? 'new' : undefined)
  return (
    <Dialog open={open} onOpenChange={(next) => next || resolve()}>
      <DialogContent aria-describedby={undefined} data-ui="chat.prompts">
        <DialogHeader>
          <DialogTitle>
            {edited === 'new'
              ? t('settings.prompts.add')
              : edited
                ? t('settings.prompts.edit')
                : t('settings.prompts.title')}
          </DialogTitle>
        </DialogHeader>
        {edited ? (
          <PromptForm prompt={edited === 'new' ? undefined : edited} onClose={() => setEdited(undefined)} />
        ) : (
          <PromptList onEdit={setEdited} />
        )}
      </DialogContent>
    </Dialog>
  )
}

const CHANGED = { refresh: ['/prompts'] }

function PromptList({ onEdit }: { onEdit: (prompt: Prompt | 'new') => void }) {
  const { t } = useTranslation()
  const { data: prompts } = useQuery('/prompts')
  const { trigger: remove } = useMutation('DELETE', '/prompts/:id', CHANGED)
  const askAndRemove = async ({ id }: Prompt) => {
    const isSure = await popup.confirmDeletion({
      title: t('settings.prompts.delete'),
      content: t('settings.prompts.deleteConfirm'),
    })
    if (!isSure) return
    await remove({ params: { id } }).catch(tellFailure)
  }
  return (
    <>
      <div className="-mx-2 flex max-h-[50vh] flex-col overflow-y-auto">
        {prompts ? (
          prompts.map((prompt) => (
            <PromptRow
              key={prompt.id}
              prompt={prompt}
              onEdit={() => onEdit(prompt)}
              onDelete={() => void askAndRemove(prompt)}
            />
          ))
        ) : (
          <PromptListSkeleton />
        )}
        {prompts?.length === 0 && (
          <p className="px-2 text-sm text-muted-foreground">{t('settings.prompts.empty_help')}</p>
        )}
      </div>
      <DialogFooter>
        <Button onClick={() => onEdit('new')}>
          <PlusIcon aria-hidden />
          {t('settings.prompts.add')}
        </Button>
      </DialogFooter>
    </>
  )
}

function PromptRow({
  prompt,
  onEdit,
  onDelete,
}: {
  prompt: Prompt
  onEdit: () => void
  onDelete: () => void
}) {
  const { t } = useTranslation()
  return (
    <div className="group flex items-center gap-1 rounded-lg px-2 py-1.5 focus-within:bg-accent hover:bg-accent">
      <button type="button" className="min-w-0 flex-1 text-left" aria-label={prompt.title} onClick={onEdit}>
        <span className="block truncate text-sm font-medium">{prompt.title}</span>
        <span className="line-clamp-2 text-xs text-muted-foreground">{prompt.content.slice(0, 300)}</span>
      </button>
      <Button
        variant="ghost"
        size="icon"
        className="size-7"
        aria-label={labelled(t('common.edit'), prompt.title)}
        onClick={onEdit}
      >
        <PencilIcon aria-hidden />
      </Button>
      <Button
        variant="ghost"
        size="icon"
        className="size-7"
        aria-label={labelled(t('common.delete'), prompt.title)}
        onClick={onDelete}
      >
        <Trash2Icon aria-hidden />
      </Button>
    </div>
  )
}

const PromptListSkeleton = () => (
  <div data-testid="prompt-management-loading" className="flex flex-col gap-2 px-2">
    {Array.from({ length: 5 }, (_, row) => (
      <Skeleton key={row} className="h-10" />
    ))}
  </div>
)
