import type { Model } from '@shared/data/model'
import { SparklesIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { ModelAvatar } from '@renderer/components/kit'
import { ModelSelector } from '@renderer/components/model-picker'
import { isChatModel } from '@renderer/hooks/models'
import { labelled } from '@renderer/i18n/formats'

import { ContextButton } from './ContextButton'

interface ContextModelPickerProps {
  model?: Model
  /** What stands there without a model. */
  fallback?: string | false
  /** Default: those that can answer in a chat. */
  filter?: (model: Model) => boolean
  onSelect: (model: Model) => void
  /** A choice was made, or none. */
  onClose: () => void
}

/** Which model answers in a conversation, in its top bar. */
export function ContextModelPicker({
  model,
  fallback,
  filter = isChatModel,
  onSelect,
  onClose,
}: ContextModelPickerProps) {
  const { t } = useTranslation()
  const name = model?.name ?? fallback
  return (
    <ModelSelector
      value={model}
      filter={filter}
      showTagFilter
      shortcut="chat.model.select"
      side="bottom"
      onSelect={onSelect}
      onOpenChange={(isOpen) => {
        if (!isOpen) onClose()
      }}
      trigger={
        <ContextButton
          aria-label={name ? labelled(t('common.model'), name) : t('common.model')}
          isIconSpare
          icon={model ? <ModelAvatar model={model} size={20} /> : <SparklesIcon aria-hidden />}
          label={name}
          className="max-w-64 text-muted-foreground"
        />
      }
    />
  )
}
