import type { SelectionActionItem } from '@shared/data/preference'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { AssistantSelector } from '@renderer/components/assistants/selector'
import {
  Button,
  DynamicSelectionActionIcon,
  Field,
  FieldDescription,
  FieldError,
  FieldLabel,
  FormDialog,
  Input,
  isIconName,
  TextareaInput,
  UnsavedInput,
} from '@renderer/components/kit'
import { useAssistants } from '@renderer/hooks/assistants'
import { useFormDraft } from '@renderer/hooks/useFormDraft'

interface ActionDialogProps {
  /** Absent: a new one. */
  editingAction: SelectionActionItem | undefined
  onOk: (action: SelectionActionItem) => void
  onClose: () => void
}

/** Writes an action of the person's own: what a model is to do with selected text. */
export function SelectionActionUserModal({ open, ...dialog }: ActionDialogProps & { open: boolean }) {
  return open && <ActionDialog {...dialog} />
}

const NONE = ''

function ActionDialog({ editingAction, onOk, onClose }: ActionDialogProps) {
  const { t } = useTranslation()
  const { assistants } = useAssistants()
  const [values, setValues] = useFormDraft(`selection.${editingAction?.id ?? 'new'}`, {
    name: editingAction?.name ?? '',
    icon: editingAction?.icon ?? '',
    prompt: editingAction?.prompt ?? '',
    assistantId: editingAction?.assistantId ?? NONE,
  })
  const { name, icon, prompt, assistantId } = values
  const change = (changes: Partial<typeof values>) => setValues((now) => ({ ...now, ...changes }))
  const [errors, setErrors] = useState<{ name?: string; icon?: string }>({})
  const assistant = assistants.find(({ id }) => id === assistantId)

  const save = async () => {
    const next = {
      ...(!name.trim() && { name: t('selection.settings.user_modal.name.hint') }),
      ...(icon && !(await isIconName(icon)) && { icon: t('selection.settings.user_modal.icon.error') }),
    }
    setErrors(next)
    if (Object.keys(next).length > 0) return
    onOk({
      id: editingAction?.id ?? `user-${Date.now()}`,
      name,
      enabled: editingAction?.enabled ?? false,
      isBuiltIn: editingAction?.isBuiltIn ?? false,
      icon,
      prompt,
      ...(assistantId && { assistantId }),
    })
  }
  return (
    <FormDialog
      title={t(
        editingAction
          ? 'selection.settings.user_modal.title_edit'
          : 'selection.settings.user_modal.title_add',
      )}
      submitLabel={t('common.save')}
      onSubmit={save}
      onClose={onClose}
    >
      <UnsavedInput when={name !== (editingAction?.name ?? '') || prompt !== (editingAction?.prompt ?? '')} />
      <Field>
        <FieldLabel htmlFor="selection-action-name">
          {t('selection.settings.user_modal.name.label')}
        </FieldLabel>
        <Input
          id="selection-action-name"
          autoFocus
          value={name}
          aria-invalid={Boolean(errors.name)}
          onChange={(event) => change({ name: event.target.value })}
        />
        {errors.name && <FieldError>{errors.name}</FieldError>}
      </Field>
      <Field>
        <FieldLabel htmlFor="selection-action-icon">
          {t('selection.settings.user_modal.icon.label')}
        </FieldLabel>
        <div className="flex items-center gap-2">
          <Input
            id="selection-action-icon"
            value={icon}
            spellCheck={false}
            placeholder="wand-sparkles"
            aria-invalid={Boolean(errors.icon)}
            onChange={(event) => change({ icon: event.target.value.trim() })}
          />
          <span className="size-5 shrink-0">
            <DynamicSelectionActionIcon name={icon} size={20} />
          </span>
        </div>
        {errors.icon ? (
          <FieldError>{errors.icon}</FieldError>
        ) : (
          <FieldDescription>{t('selection.settings.user_modal.icon.help')}</FieldDescription>
        )}
      </Field>
      <Field>
        <FieldLabel htmlFor="selection-action-prompt">{t('selection.settings.user_modal.prompt')}</FieldLabel>
        <TextareaInput
          id="selection-action-prompt"
          rows={4}
          value={prompt}
          className="max-h-[30vh]"
          onValueChange={(next) => change({ prompt: next })}
        />
        <FieldDescription>{t('selection.settings.user_modal.prompt_help')}</FieldDescription>
      </Field>
      <Field>
        <FieldLabel>{t('selection.settings.user_modal.assistant')}</FieldLabel>
        <AssistantSelector
          value={assistantId}
          onChange={(next) => change({ assistantId: next })}
          canCreate={false}
          extraItems={[{ id: NONE, name: t('common.none') }]}
          trigger={
            <Button type="button" variant="outline" className="justify-start font-normal">
              {assistant ? `${assistant.emoji ?? ''} ${assistant.name}`.trim() : t('common.none')}
            </Button>
          }
        />
      </Field>
    </FormDialog>
  )
}
