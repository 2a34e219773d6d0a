import type { Model } from '@shared/data/model'
import { BotIcon, XIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  cn,
  ModelAvatar,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Tooltip,
} from '@renderer/components/kit'
import { getModelDisplayTags, ModelSelector, ModelTag } from '@renderer/components/model-picker'
import { isChatModel } from '@renderer/hooks/models'
import { getProviderDisplayName, useProviders } from '@renderer/hooks/providers'
import { formatList, formatNumber, labelled } from '@renderer/i18n/formats'

interface SelectedModelsProps {
  /** The model of the conversation. */
  own: Model | undefined
  /** Those that answer in its place; none: it does. */
  models: readonly Model[]
  onChange: (models: Model[]) => void
  onClose: () => void
}

/** Has several models answer, each for itself. */
export function SelectedModels({ own, models, onChange, onClose }: SelectedModelsProps) {
  const { t } = useTranslation()
  const isOwnAlone = (chosen: Model[]) => chosen.length === 1 && chosen[0]!.id === own?.id
  const choose = (chosen: Model[]) => onChange(isOwnAlone(chosen) ? [] : chosen)
  const keep = (left: Model[]) => {
    choose(left)
    // The list goes with its last model, and with it the place of the keyboard.
    if (isOwnAlone(left) || left.length === 0) onClose()
  }
  return (
    <>
      <ModelSelector
        multiple
        value={models.length === 0 && own ? [own] : models}
        filter={isChatModel}
        side="top"
        onSelect={choose}
        onOpenChange={(isOpen) => {
          if (!isOpen) onClose()
        }}
        trigger={
          <Button
            variant="ghost"
            size="icon"
            className="size-8 rounded-full"
            aria-label={t('chat.input.several_models')}
            title={t('chat.input.several_models')}
          >
            <BotIcon aria-hidden />
          </Button>
        }
      />
      {models.length > 0 && <SelectedModelsTrigger models={models} onChange={keep} onClose={onClose} />}
    </>
  )
}

function SelectedModelsTrigger({ models, onChange, onClose }: Omit<SelectedModelsProps, 'own'>) {
  const { t } = useTranslation()
  const names = formatList(models.map(({ name }) => name))
  return (
    <Popover
      onOpenChange={(isOpen) => {
        if (!isOpen) onClose()
      }}
    >
      <Tooltip content={names}>
        <PopoverTrigger asChild>
          <Button
            variant="ghost"
            size="sm"
            className="h-8 rounded-full bg-primary/10 px-2"
            aria-label={labelled(t('chat.input.several_models'), names)}
          >
            {models.slice(0, 4).map((model, index) => (
              <ModelAvatar key={model.id} model={model} size={18} className={cn(index > 0 && '-ml-2')} />
            ))}
            {models.length > 4 && models.length}
          </Button>
        </PopoverTrigger>
      </Tooltip>
      <PopoverContent
        side="top"
        align="start"
        className="max-h-80 w-max max-w-(--radix-popover-content-available-width) overflow-y-auto p-1"
      >
        {models.map((model) => (
          <SelectedModelRow
            key={model.id}
            model={model}
            onRemove={() => onChange(models.filter(({ id }) => id !== model.id))}
          />
        ))}
      </PopoverContent>
    </Popover>
  )
}

function SelectedModelRow({ model, onRemove }: { model: Model; onRemove: () => void }) {
  const { t } = useTranslation()
  const provider = useProviders().providers.find(({ id }) => id === model.providerId)
  const tags = getModelDisplayTags(model, {}, provider)
  return (
    <div
      data-testid={`selected-model-row-${model.id}`}
      className="group flex items-center gap-2.5 rounded-lg px-2 py-1.5 text-sm hover:bg-accent"
    >
      <ModelAvatar model={model} size={16} />
      <div className="min-w-0 flex-1">
        <p className="truncate">{model.name}</p>
        <div data-ui="chat.selected-model-tags" className="flex h-4 items-center gap-1">
          {tags.map((tag) => (
            <ModelTag key={tag} tag={tag} size={10} showLabel={false} showTooltip={false} />
          ))}
        </div>
      </div>
      <div className="shrink-0 text-right text-xs text-muted-foreground">
        <p>{provider ? getProviderDisplayName(provider) : model.providerId}</p>
        <p className="h-4">
          {model.contextWindow &&
            t('models.selection.context_window', {
              count: model.contextWindow,
              formatted: formatNumber(model.contextWindow),
            })}
        </p>
      </div>
      <Button
        variant="ghost"
        size="icon"
        className="size-6 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
        aria-label={t('models.selection.remove_model', { name: model.name })}
        onClick={onRemove}
      >
        <XIcon aria-hidden />
      </Button>
    </div>
  )
}
