import type { Model, UniqueModelId } from '@shared/data/model'
import { CheckIcon } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useModelById } from '@renderer/hooks/models'
import { useFormDraft } from '@renderer/hooks/useFormDraft'
import { loggerService } from '@renderer/services/LoggerService'

import {
  Button,
  cn,
  Dialog,
  DialogContent,
  DialogFooter,
  DialogTitle,
  Field,
  FieldError,
  FieldLabel,
  Input,
  Scrollbar,
  TextareaInput,
  UnsavedInput,
} from '../../kit'
import { EmojiAvatarPicker } from './fields/EmojiAvatarPicker'
import { KnowledgeBaseField } from './fields/KnowledgeBaseField'
import { ModelField } from './fields/ModelField'
import { PromptField } from './fields/PromptField'

const logger = loggerService.withContext('ResourceDialogs')

export interface ResourceCreateValues {
  avatar: string
  name: string
  description: string
  modelId: string | null
  prompt: string
  knowledgeBaseIds: string[]
  /** For agents. */
  skillIds: string[]
}

type ResourceKind = 'assistant' | 'agent'

const DEFAULT_AVATARS: Record<ResourceKind, string> = { assistant: '💬', agent: '🤖' }
export const getResourceCreateDefaultAvatar = (kind: ResourceKind): string => DEFAULT_AVATARS[kind]

interface WizardStepProps {
  values: ResourceCreateValues
  change: (changes: Partial<ResourceCreateValues>) => void
}

interface WizardStep {
  id: string
  label: string
  render: (props: WizardStepProps) => ReactNode
}

interface ResourceCreateWizardProps {
  kind: ResourceKind
  open: boolean
  onOpenChange: (isOpen: boolean) => void
  modelFilter: (model: Model) => boolean
  initialModelId?: string | null
  /** Stand between the basic step and that of the knowledge bases. */
  extraSteps?: readonly WizardStep[]
  /** Rejects when nothing was created; the caller closes the wizard otherwise. */
  onSubmit: (values: ResourceCreateValues) => Promise<unknown>
}

/** Asks for what a new assistant or agent needs, step by step. */
export function ResourceCreateWizard({ open, onOpenChange, ...content }: ResourceCreateWizardProps) {
  const { t } = useTranslation()
  const title = t(`library.type.${content.kind}`)
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        size="lg"
        closeOnOverlayClick={false}
        aria-describedby={undefined}
        className="flex h-[min(34rem,calc(100%-2rem))] flex-col gap-4"
      >
        <DialogTitle>{title}</DialogTitle>
        <WizardContent {...content} onCancel={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  )
}

interface WizardContentProps extends Omit<ResourceCreateWizardProps, 'open' | 'onOpenChange'> {
  onCancel: () => void
}

/** Mounted with each opening, so that nothing is left of the last one. */
function WizardContent({
  kind,
  modelFilter,
  initialModelId = null,
  extraSteps = [],
  onSubmit,
  onCancel,
}: WizardContentProps) {
  const { t } = useTranslation()
  const [values, setValues] = useFormDraft<ResourceCreateValues>(`create.${kind}`, {
    avatar: getResourceCreateDefaultAvatar(kind),
    name: '',
    description: '',
    modelId: initialModelId,
    prompt: '',
    knowledgeBaseIds: [],
    skillIds: [],
  })
  const { model } = useModelById(values.modelId as UniqueModelId | null)
  const [stepIndex, setStepIndex] = useState(0)
  const [furthest, setFurthest] = useState(0)
  const [isSubmitting, setIsSubmitting] = useState(false)
  const [hasFailed, setHasFailed] = useState(false)
  const next = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    // The field that had the focus went with its step, and the new one may have none to write in.
    if (document.activeElement === document.body) next.current?.focus()
  }, [stepIndex])

  const steps: WizardStep[] = [
    {
      id: 'basic',
      label: t('library.config.dialogs.create.steps.basic'),
      render: (step) => <BasicInfoStep {...step} kind={kind} modelFilter={modelFilter} />,
    },
    ...extraSteps,
    {
      id: 'knowledge',
      label: t('library.config.dialogs.create.steps.knowledge'),
      render: ({ change }) => (
        <div className="rounded-xl border bg-card">
          <KnowledgeBaseField
            modelId={kind === 'assistant' ? values.modelId : undefined}
            value={values.knowledgeBaseIds}
            onChange={(knowledgeBaseIds) => change({ knowledgeBaseIds })}
          />
        </div>
      ),
    },
    {
      id: 'persona',
      label: t('library.config.dialogs.create.steps.persona'),
      render: ({ change }) => (
        <PromptField
          kind={kind}
          // Left on the button, the first space that is typed would create it.
          autoFocus
          value={values.prompt}
          name={values.name}
          modelName={model?.name}
          className="h-full"
          onChange={(prompt) => change({ prompt })}
        />
      ),
    },
  ]
  const isLast = stepIndex === steps.length - 1
  const isComplete = values.name.trim() !== '' && values.modelId !== null

  const submit = async () => {
    setIsSubmitting(true)
    setHasFailed(false)
    try {
      await onSubmit(values)
    } catch (error) {
      logger.error(`Failed to create ${kind}`, error)
      setHasFailed(true)
    } finally {
      setIsSubmitting(false)
    }
  }
  const goOn = () => {
    if (!isComplete || isSubmitting) return
    if (isLast) void submit()
    else {
      setStepIndex(stepIndex + 1)
      setFurthest(Math.max(furthest, stepIndex + 1))
    }
  }
  return (
    <form
      className="flex min-h-0 flex-1 flex-col gap-4"
      onSubmit={(event) => {
        event.preventDefault()
        goOn()
      }}
    >
      <UnsavedInput when={Boolean(values.name || values.description || values.prompt)} />
      <StepRail
        steps={steps}
        current={stepIndex}
        last={isComplete ? furthest : stepIndex}
        isDisabled={isSubmitting}
        onGoTo={setStepIndex}
      />
      {/* In the first and in the last step the focus goes to a field; else it stays at the button that leads on. */}
      <p aria-live="polite" aria-atomic className="sr-only">
        {stepIndex > 0 && !isLast && steps[stepIndex]!.label}
      </p>
      <Scrollbar key={stepIndex} className="-mx-1 scroll-fade min-h-0 flex-1 px-1 [scrollbar-gutter:auto]">
        {steps[stepIndex]!.render({
          values,
          change: (changes) => setValues((current) => ({ ...current, ...changes })),
        })}
      </Scrollbar>
      <DialogFooter data-ui="resource-catalog.wizard-footer" className="items-center">
        {hasFailed && (
          <p role="alert" className="mr-auto text-sm text-destructive">
            {t('library.config.dialogs.create.failed')}
          </p>
        )}
        <Button type="button" variant="outline" disabled={isSubmitting} onClick={onCancel}>
          {t('common.cancel')}
        </Button>
        {stepIndex > 0 && (
          <Button
            type="button"
            variant="outline"
            disabled={isSubmitting}
            onClick={() => setStepIndex(stepIndex - 1)}
          >
            {t('library.config.dialogs.create.back')}
          </Button>
        )}
        <Button ref={next} type="submit" disabled={!isComplete} loading={isSubmitting}>
          {isLast ? t('library.config.dialogs.create.submit') : t('library.config.dialogs.create.next')}
        </Button>
      </DialogFooter>
    </form>
  )
}

interface StepRailProps {
  steps: readonly WizardStep[]
  current: number
  /** The last one that may be gone to. */
  last: number
  isDisabled: boolean
  onGoTo: (index: number) => void
}

function StepRail({ steps, current, last, isDisabled, onGoTo }: StepRailProps) {
  return (
    <ol className="flex items-center gap-4 text-sm">
      {steps.map(({ id, label }, index) => (
        <li key={id} aria-current={index === current ? 'step' : undefined}>
          <button
            type="button"
            disabled={index === current || index > last || isDisabled}
            className={cn(
              'flex items-center gap-2 text-muted-foreground',
              index === current && 'font-medium text-foreground',
              index !== current && index <= last && 'hover:text-foreground',
            )}
            onClick={() => onGoTo(index)}
          >
            <span
              className={cn(
                'flex size-5 items-center justify-center rounded-full bg-secondary text-xs',
                index === current && 'bg-solid text-solid-foreground',
              )}
            >
              {index < current ? <CheckIcon aria-hidden size={12} /> : index + 1}
            </span>
            {label}
          </button>
        </li>
      ))}
    </ol>
  )
}

interface BasicInfoStepProps extends WizardStepProps {
  kind: ResourceKind
  modelFilter: (model: Model) => boolean
}

function BasicInfoStep({ kind, modelFilter, values, change }: BasicInfoStepProps) {
  const { t } = useTranslation()
  const id = (name: string) => `create-${kind}-${name}`
  const [isNamed, setIsNamed] = useState(false)
  const isNameGone = isNamed && !values.name.trim()
  return (
    <div data-ui="resource-catalog.basic-info-step" className="flex flex-col gap-5">
      <div className="flex items-start gap-3">
        <EmojiAvatarPicker
          className="mt-7"
          value={values.avatar}
          fallback={getResourceCreateDefaultAvatar(kind)}
          onChange={(avatar) => change({ avatar })}
        />
        <Field>
          <FieldLabel htmlFor={id('name')}>{t('common.name')}</FieldLabel>
          <Input
            id={id('name')}
            autoFocus
            required
            value={values.name}
            aria-invalid={isNameGone}
            placeholder={t('library.config.dialogs.create.name_placeholder')}
            onChange={(event) => {
              change({ name: event.target.value })
              setIsNamed(true)
            }}
          />
          {isNameGone && <FieldError>{t('common.required_field')}</FieldError>}
        </Field>
      </div>
      <Field>
        <FieldLabel htmlFor={id('model')}>{t('common.model')}</FieldLabel>
        <ModelField
          id={id('model')}
          value={values.modelId}
          filter={modelFilter}
          className="w-full"
          onChange={(model) => change({ modelId: model?.id ?? null })}
        />
      </Field>
      <Field>
        <FieldLabel htmlFor={id('description')}>{t('common.description')}</FieldLabel>
        <TextareaInput
          id={id('description')}
          rows={2}
          value={values.description}
          placeholder={t('library.config.dialogs.create.description_placeholder')}
          onValueChange={(description) => change({ description })}
        />
      </Field>
    </div>
  )
}
