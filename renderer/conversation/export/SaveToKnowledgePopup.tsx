import type { KnowledgeAddItemInput } from '@shared/data/knowledge'
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Checkbox,
  createPopup,
  Field,
  FieldLabel,
  FormDialog,
  Input,
  OptionSelect,
  type PopupComponentProps,
  toast,
} from '@renderer/components/kit'
import { useQuery } from '@renderer/hooks/dataApi'
import { useCreateKnowledgeBase } from '@renderer/hooks/knowledge'
import { ipcApi } from '@renderer/services/ipcApi'
import { useSubmission } from '@renderer/hooks/useSubmission'

import {
  analyzeMessagesContent,
  CONTENT_TYPES,
  type ContentType,
  countOf,
  processMessageContent,
  processMessagesContent,
} from './messageContent'
import type { ExportedMessage } from './messageMarkdown'

interface SavedToKnowledge {
  success: boolean
  savedCount: number
}

interface SaveToKnowledgeProps extends PopupComponentProps<SavedToKnowledge | undefined> {
  title: string
  messages: readonly ExportedMessage[]
}

/** Puts what was said into a knowledge base, as a note and with its files. */
function SaveToKnowledgeDialog({ open, resolve, title, messages }: SaveToKnowledgeProps) {
  const { t } = useTranslation()
  const id = useId()
  const { data } = useQuery('/knowledge-bases', { query: { sortBy: 'name', sortOrder: 'asc', limit: 1000 } })
  const bases = data?.items.filter(({ status }) => status !== 'failed')
  const [chosenBase, setChosenBase] = useState<string>()
  const [newBase, setNewBase] = useState('')
  const { createBase } = useCreateKnowledgeBase()
  const baseId = chosenBase ?? bases?.[0]?.id
  const stats = analyzeMessagesContent(messages)
  const offered = Object.values(CONTENT_TYPES).filter((type) => countOf(stats, type) > 0)
  const [left, setLeft] = useState<readonly ContentType[]>([])
  const selected = offered.filter((type) => !left.includes(type))
  const { isBusy, error, submit } = useSubmission()

  const canSave = (baseId ?? newBase.trim()) && selected.length > 0

  const save = async () => {
    if (!canSave || isBusy) return
    const { text, files } =
      messages.length === 1
        ? processMessageContent(messages[0]!, selected)
        : processMessagesContent(title, messages, selected)
    const items: KnowledgeAddItemInput[] = [
      ...(text.trim() ? [{ type: 'note', data: { source: title, content: text } } as const] : []),
      // Pictures and files of the web have no path of their own.
      ...files
        .filter(({ path, type }) => type !== 'image' && !/^[a-z][a-z\d+.-]+:/i.test(path))
        .map(({ path, name }) => ({ type: 'file', data: { source: name, path } }) as KnowledgeAddItemInput),
    ]
    if (items.length === 0) return
    await submit(async () => {
      const target = baseId ?? (await createBase({ name: newBase.trim() })).id
      await ipcApi.request('knowledge.add_items', { baseId: target, items, conflictStrategy: 'rename' })
      toast.success(t('chat.save.topic.knowledge.success', { count: items.length }))
      resolve({ success: true, savedCount: items.length })
    }, t('chat.save.topic.knowledge.error.save_failed'))
  }
  return (
    <FormDialog
      open={open}
      size="sm"
      title={t('chat.save.knowledge.title')}
      submitLabel={t('common.save')}
      canSubmit={Boolean(canSave)}
      isBusy={isBusy}
      error={error}
      canLeave
      onSubmit={save}
      onClose={() => resolve(undefined)}
    >
      {bases?.length === 0 ? (
        <Field>
          <FieldLabel htmlFor={id}>{t('knowledge.add.title')}</FieldLabel>
          <Input
            id={id}
            autoFocus
            placeholder={t('common.name')}
            value={newBase}
            onChange={({ target }) => setNewBase(target.value)}
          />
        </Field>
      ) : (
        <Field>
          <FieldLabel htmlFor={id}>{t('chat.save.knowledge.base')}</FieldLabel>
          <OptionSelect
            id={id}
            className="w-full"
            value={baseId}
            placeholder={t('chat.save.knowledge.base')}
            options={(bases ?? []).map((base) => ({ value: base.id, label: base.name }))}
            onValueChange={setChosenBase}
          />
        </Field>
      )}
      <fieldset className="grid gap-1 text-sm">
        <legend className="pb-1.5 font-medium">{t('chat.save.knowledge.kinds')}</legend>
        {offered.map((type) => (
          <label key={type} className="flex h-7 items-center gap-2">
            <Checkbox
              checked={!left.includes(type)}
              onCheckedChange={(isChosen) =>
                setLeft(isChosen ? left.filter((other) => other !== type) : [...left, type])
              }
            />
            <span className="flex-1">{t(`chat.save.knowledge.kind.${type}`)}</span>
            <span className="text-muted-foreground">{countOf(stats, type)}</span>
          </label>
        ))}
      </fieldset>
    </FormDialog>
  )
}

/** Answers nothing when the person has closed it. */
export const SaveToKnowledgePopup = createPopup(SaveToKnowledgeDialog)
