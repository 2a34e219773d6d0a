import type { AgentTask } from '@shared/data/agentTask'
import { getAllowedChats } from '@shared/data/channel'
import { triggersEqual } from '@shared/data/job'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { openResourceEditDialog } from '@renderer/components/assistants/dialogs'
import {
  Button,
  Field,
  FieldDescription,
  FieldError,
  FieldLabel,
  FormDialog,
  Input,
  Scrollbar,
  Switch,
  TextareaInput,
  toast,
  UnsavedInput,
} from '@renderer/components/kit'
import { useAgents, useSessionMutations } from '@renderer/hooks/agents'
import { useChannels } from '@renderer/hooks/channels'
import { useInvalidateCache, useQuery } from '@renderer/hooks/dataApi'
import { useFormDraft } from '@renderer/hooks/useFormDraft'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { useSubmission } from '@renderer/hooks/useSubmission'

import { Choice } from './Choice'
import { isOver, isWholeMinutes, neverComes, scheduleToTrigger } from './schedule'
import { ScheduleFields } from './ScheduleFields'
import { draftOf, formOf, NO_FOLDER, patchOf, type TaskDraft } from './taskDraft'

interface TaskFormDialogProps {
  /** Absent: a new one. */
  task?: AgentTask
  onClose: () => void
}

const CHOOSE_FOLDER = 'choose'

export function TaskFormDialog({ task, onClose }: TaskFormDialogProps) {
  const { t } = useTranslation()
  const { agents } = useAgents()
  const { data: workspaces = [] } = useQuery('/agent-workspaces')
  const { channels } = useChannels()
  const invalidate = useInvalidateCache()
  const [draft, setDraft] = useFormDraft<TaskDraft>(`task.${task?.id ?? 'new'}`, () =>
    task
      ? draftOf(task)
      : {
          agentId: agents[0]?.id ?? '',
          name: '',
          prompt: '',
          schedule: { kind: 'daily', value: '09:00', weekday: '1' },
          timeout: '',
          workspaceId: NO_FOLDER,
          reuseSession: false,
          channelIds: [],
        },
  )
  const [isSubmitted, setIsSubmitted] = useState(false)
  const { isBusy, error, setError, submit } = useSubmission()
  const change = (changes: Partial<TaskDraft>) => {
    setDraft((now) => ({ ...now, ...changes }))
    setError(undefined)
  }

  const { workspaceOfFolder } = useSessionMutations()
  const chooseFolder = async () => {
    try {
      const path = await window.api.file.selectFolder()
      if (path) change({ workspaceId: (await workspaceOfFolder(path)).id })
    } catch (failure) {
      setError(formatErrorMessage(failure))
    }
  }

  const trigger = scheduleToTrigger(draft.schedule)
  const agent = agents.find(({ id }) => id === draft.agentId)
  const mode = agent?.configuration?.permission_mode ?? 'default'
  const isTimeoutValid = !draft.timeout.trim() || isWholeMinutes(draft.timeout)
  const own = channels.filter(({ agentId }) => agentId === draft.agentId)
  const save = async () => {
    setIsSubmitted(true)
    if (!draft.agentId || !draft.name.trim() || !draft.prompt.trim() || !trigger || !isTimeoutValid) return
    // Where it stays as it was, the rest of an old task can be changed all the same.
    if (
      (isOver(draft.schedule) || neverComes(draft.schedule)) &&
      !(task && triggersEqual(trigger, task.trigger))
    )
      return
    const work = async () => {
      if (task) {
        const patch = patchOf(task, draft, trigger)
        if (Object.keys(patch).length > 0) {
          const names = { agentId: task.agentId, taskId: task.id }
          const saved = await ipcApi.request('ai.agent.task.update', { ...names, patch })
          if (!saved) throw new Error(t('agent.tasks.gone'))
        }
      } else {
        await ipcApi.request('ai.agent.task.create', { agentId: draft.agentId, ...formOf(draft, trigger) })
      }
      await invalidate(['/agent-tasks', '/agent-tasks/*'])
      void toast.success(t(task ? 'common.update_success' : 'common.create_success'))
      onClose()
    }
    await submit(work, t(task ? 'agent.tasks.error.updateFailed' : 'agent.tasks.error.createFailed'))
  }
  const isMissing = (text: string) => isSubmitted && !text.trim()
  return (
    <FormDialog
      size="lg"
      className="flex max-h-[calc(100%-2rem)] flex-col"
      title={t(task ? 'agent.tasks.edit' : 'agent.tasks.add')}
      submitLabel={t('common.save')}
      isBusy={isBusy}
      error={error}
      onSubmit={save}
      onClose={onClose}
    >
      <UnsavedInput when={draft.name !== (task?.name ?? '') || draft.prompt !== (task?.prompt ?? '')} />
      <Scrollbar className="-mx-1 scroll-fade min-h-0 flex-1 px-1 [scrollbar-gutter:auto]">
        <div className="flex flex-col gap-5">
          {!task && (
            <Choice
              id="task-agent"
              label={t('common.agent')}
              value={draft.agentId}
              options={agents.map(({ id, name }) => [id, name])}
              onChange={(agentId) => change({ agentId, channelIds: [] })}
            />
          )}
          {agent && mode !== 'bypassPermissions' && (
            <p className="text-sm text-muted-foreground">
              {t('agent.tasks.asks', {
                name: agent.name,
                mode: t(`agent.settings.permissionMode.${mode}.title`),
              })}{' '}
              <Button
                type="button"
                variant="link"
                onClick={() => openResourceEditDialog({ kind: 'agent', id: agent.id })}
              >
                {t('agent.tasks.change_mode')}
              </Button>
            </p>
          )}
          <Field>
            <FieldLabel htmlFor="task-name">{t('common.name')}</FieldLabel>
            <Input
              id="task-name"
              autoFocus
              value={draft.name}
              aria-invalid={isMissing(draft.name)}
              onChange={(event) => change({ name: event.target.value })}
            />
            {isMissing(draft.name) && <FieldError>{t('common.required_field')}</FieldError>}
          </Field>
          <Field>
            <FieldLabel htmlFor="task-prompt">{t('agent.tasks.prompt')}</FieldLabel>
            <TextareaInput
              id="task-prompt"
              rows={4}
              value={draft.prompt}
              hasError={isMissing(draft.prompt)}
              onValueChange={(prompt) => change({ prompt })}
            />
            {isMissing(draft.prompt) && <FieldError>{t('common.required_field')}</FieldError>}
          </Field>
          <ScheduleFields
            schedule={draft.schedule}
            isInvalid={isSubmitted && (!trigger || neverComes(draft.schedule))}
            onChange={(schedule) => change({ schedule })}
          />
          <Choice
            id="task-folder"
            label={t('agent.session.workspace')}
            value={draft.workspaceId}
            options={[
              [NO_FOLDER, t('agent.session.group.no_workdir')],
              ...workspaces.map(({ id, name, path }) => [id, name || path] as const),
              [CHOOSE_FOLDER, t('agent.session.choose_folder')],
            ]}
            onChange={(workspaceId) =>
              workspaceId === CHOOSE_FOLDER ? void chooseFolder() : change({ workspaceId })
            }
          />
          <Field>
            <FieldLabel htmlFor="task-timeout">{t('agent.tasks.timeout')}</FieldLabel>
            <Input
              id="task-timeout"
              inputMode="numeric"
              value={draft.timeout}
              aria-invalid={!isTimeoutValid}
              aria-describedby="task-timeout-help"
              onChange={(event) => change({ timeout: event.target.value })}
            />
            <FieldDescription id="task-timeout-help" className={isTimeoutValid ? '' : 'text-destructive'}>
              {t('agent.tasks.timeout_help')}
            </FieldDescription>
          </Field>
          <SwitchField
            id="task-form-reuse-session"
            label={t('agent.tasks.reuseSession.label')}
            help={t(`agent.tasks.reuseSession.${draft.reuseSession ? 'warning' : 'description'}`)}
            checked={draft.reuseSession}
            onChange={(reuseSession) => change({ reuseSession })}
          />
          {own.length > 0 && (
            <fieldset className="flex flex-col gap-3">
              <legend className="pb-2 text-sm font-medium">{t('agent.tasks.channels.label')}</legend>
              {own.map(({ id, name, type, config, activeChatIds }) => {
                const isOn = draft.channelIds.includes(id)
                const hasChats = getAllowedChats(config).length + activeChatIds.length > 0
                const others = draft.channelIds.filter((other) => other !== id)
                return (
                  <SwitchField
                    key={id}
                    id={`task-channel-${id}`}
                    label={name || type}
                    help={isOn && !hasChats ? t('agent.tasks.channels.noActiveChatIds') : undefined}
                    checked={isOn}
                    onChange={(next) => change({ channelIds: next ? [...others, id] : others })}
                  />
                )
              })}
            </fieldset>
          )}
        </div>
      </Scrollbar>
    </FormDialog>
  )
}

interface SwitchFieldProps {
  id: string
  label: string
  help?: string
  checked: boolean
  onChange: (isOn: boolean) => void
}

const SwitchField = ({ id, label, help, checked, onChange }: SwitchFieldProps) => (
  <div className="flex items-center gap-3">
    <label htmlFor={id} className="flex min-w-0 flex-1 flex-col text-sm">
      {label}
      {help && <span className="text-xs text-muted-foreground">{help}</span>}
    </label>
    <Switch id={id} size="sm" checked={checked} onCheckedChange={onChange} />
  </div>
)
