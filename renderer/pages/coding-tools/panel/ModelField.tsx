import { isUniqueModelId, type Model, parseUniqueModelId, type UniqueModelId } from '@shared/data/model'
import { ChevronDownIcon } from 'lucide-react'
import type { ComponentProps } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn, ModelAvatar } from '@renderer/components/kit'
import { ModelSelector } from '@renderer/components/model-picker'
import { useModelById } from '@renderer/hooks/models'
import { labelled } from '@renderer/i18n/formats'

export interface ModelFieldProps {
  label: string
  value: UniqueModelId | null
  filter: (model: Model) => boolean
  onSelect: (modelId: UniqueModelId) => void
}

/** Shows the chosen model, and opens the list. */
export const ModelField = ({ label, value, filter, onSelect }: ModelFieldProps) => (
  <ModelSelector
    selectionType="id"
    value={value}
    filter={filter}
    showTagFilter
    onSelect={onSelect}
    trigger={<ModelSelectorTrigger label={label} value={value} />}
  />
)

interface TriggerProps extends Omit<ComponentProps<typeof Button>, 'value'> {
  label: string
  value: UniqueModelId | null
}

function ModelSelectorTrigger({ label, value, className, ...rest }: TriggerProps) {
  const { t } = useTranslation()
  const { model } = useModelById(value)
  const name = model?.name || (isUniqueModelId(value) ? parseUniqueModelId(value).modelId : undefined)
  const text = name ?? t('code.model_placeholder')
  return (
    <Button
      variant="outline"
      size="sm"
      aria-label={labelled(label, text)}
      {...rest}
      className={cn('group w-full justify-start gap-2 px-2.5 font-normal', className)}
    >
      {model && <ModelAvatar model={model} size={18} />}
      <span className={cn('min-w-0 flex-1 truncate text-left', !name && 'text-muted-foreground')}>
        {text}
      </span>
      <ChevronDownIcon
        aria-hidden
        className="text-icon transition-transform group-data-[state=open]:rotate-180"
      />
    </Button>
  )
}
