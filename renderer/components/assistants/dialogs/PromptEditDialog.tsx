import type { Prompt } from '@shared/data/prompt'
import { useTranslation } from 'react-i18next'

import { usePromptMutations } from '@renderer/hooks/prompts'
import { useFormDraft } from '@renderer/hooks/useFormDraft'
import { useSubmission } from '@renderer/hooks/useSubmission'

import {
  Button,
  Dialog,
  DialogContent,
  DialogFooter,
  DialogTitle,
  Field,
  FieldDescription,
  FieldError,
  FieldLabel,
  Input,
  TextareaInput,
  UnsavedInput,
} from '../../kit'

interface PromptEditDialogProps {
  open: boolean
  onOpenChange: (isOpen: boolean) => void
  /** Absent: a new one. */
  prompt?: Prompt
}

/** Writes a text that is kept to be used again. */
export function PromptEditDialog({ open, onOpenChange, prompt }: PromptEditDialogProps) {
  const { t } = useTranslation()
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        size="lg"
        closeOnOverlayClick={false}
        aria-describedby={undefined}
        className="flex flex-col"
      >
        <DialogTitle>{prompt ? t('settings.prompts.edit') : t('settings.prompts.add')}</DialogTitle>
        <PromptForm prompt={prompt} onClose={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  )
}

interface PromptFormProps {
  /** Absent: a new one. */
  prompt?: Prompt
  onClose: () => void
}

export function PromptForm({ prompt, onClose }: PromptFormProps) {
  const { t } = useTranslation()
  const { createPrompt, updatePrompt } = usePromptMutations()
  const stored = { title: prompt?.title ?? '', content: prompt?.content ?? '' }
  const [values, setValues] = useFormDraft(`prompt.${prompt?.id ?? 'new'}`, stored)
  const { title, content } = values
  const { isBusy, error, submit } = useSubmission()
  const isComplete = title.trim() !== '' && content !== ''

  const save = async () => {
    await (prompt ? updatePrompt(prompt.id, values) : createPrompt(values))
    onClose()
  }
  return (
    <form
      className="flex flex-col gap-5"
      onSubmit={(event) => {
        event.preventDefault()
        if (isComplete && !isBusy) void submit(save)
      }}
    >
      <UnsavedInput when={title !== stored.title || content !== stored.content} />
      <Field>
        <FieldLabel htmlFor="prompt-title">{t('common.name')}</FieldLabel>
        <Input
          id="prompt-title"
          autoFocus
          value={title}
          onChange={(event) => setValues({ ...values, title: event.target.value })}
        />
      </Field>
      <Field>
        <FieldLabel htmlFor="prompt-content">{t('library.config.prompt.label')}</FieldLabel>
        <TextareaInput
          id="prompt-content"
          rows={8}
          value={content}
          aria-describedby="prompt-help"
          className="max-h-[40vh] min-h-32"
          onValueChange={(next) => setValues({ ...values, content: next })}
        />
        <FieldDescription id="prompt-help">{t('settings.prompts.variables_help')}</FieldDescription>
      </Field>
      {error && <FieldError>{error}</FieldError>}
      <DialogFooter>
        <Button type="button" variant="outline" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button type="submit" disabled={!isComplete} loading={isBusy}>
          {t('common.save')}
        </Button>
      </DialogFooter>
    </form>
  )
}
