import type { UniqueModelId } from '@shared/data/model'
import type { TFunction } from 'i18next'
import { PinIcon, PinOffIcon } from 'lucide-react'
import { type ComponentProps, memo } from 'react'

import { Button, Checkbox } from '@renderer/components/kit'

import { ModelSelectorDetailCard } from './ModelDetailCard'
import type { ModelItem } from './modelItems'
import { ModelLogo } from './ModelLogo'
import { ModelSelectorRow } from './ModelSelectorRow'
import { getModelDisplayTags, ModelTag, ModelTagPictures } from './modelTags'

interface ModelRowProps {
  item: ModelItem
  id?: string
  isFocused: boolean
  /** Somebody has come to it by the pointer or the keys, not by a search. */
  isPointed: boolean
  isSelected: boolean
  showCheckbox: boolean
  showPinActions: boolean
  isPinActionDisabled: boolean
  detailPortalContainer: HTMLElement | null
  onPin: (modelId: UniqueModelId) => void
  onSelect: (item: ModelItem) => void
  onHover: (item: ModelItem) => void
  t: TFunction
}

/** What only the row under the pointer needs is drawn there alone: a letter typed brings twenty new rows. */
export const ModelRow = memo(function ModelRow({
  item,
  id,
  isFocused,
  isPointed,
  isSelected,
  showCheckbox,
  showPinActions,
  isPinActionDisabled,
  detailPortalContainer,
  onPin,
  onSelect,
  onHover,
  t,
}: ModelRowProps) {
  const { model, modelId, provider, providerName, isPinned, isInPinnedGroup } = item
  const hasButton = showPinActions && (isPinned || isFocused)
  return (
    <ModelSelectorDetailCard item={item} provider={provider} portalContainer={detailPortalContainer}>
      <ModelSelectorRow
        selected={isSelected}
        focused={isFocused}
        showSelectedIndicator={!showCheckbox}
        checkbox={
          showCheckbox && (
            <Checkbox
              size="sm"
              checked={isSelected}
              tabIndex={-1}
              aria-hidden
              className="pointer-events-none"
              data-testid={`model-selector-checkbox-${modelId}`}
            />
          )
        }
        leading={<ModelLogo model={model} />}
        trailing={<Tags item={item} isPointed={isPointed} t={t} />}
        actions={
          hasButton && (
            <Button
              variant="ghost"
              size="icon-sm"
              tabIndex={-1}
              className="text-icon"
              aria-label={isPinned ? t('models.action.unpin') : t('models.action.pin')}
              disabled={isPinActionDisabled}
              onClick={() => onPin(modelId)}
            >
              {isPinned ? <PinOffIcon aria-hidden /> : <PinIcon aria-hidden />}
            </Button>
          )
        }
        onSelect={() => onSelect(item)}
        onPointerMove={() => onHover(item)}
        optionProps={
          {
            id,
            'data-testid': `model-selector-item-${modelId}`,
            className: showPinActions && !hasButton ? 'mr-8' : undefined,
          } as ComponentProps<'div'>
        }
      >
        {isPointed ? <span title={model.name}>{model.name}</span> : model.name}
        {isInPinnedGroup && <span className="text-muted-foreground"> | {providerName}</span>}
      </ModelSelectorRow>
    </ModelSelectorDetailCard>
  )
})

const Tags = memo(function Tags({
  item: { model, provider },
  isPointed,
  t,
}: Pick<ModelRowProps, 'item' | 'isPointed' | 't'>) {
  const tags = getModelDisplayTags(model, {}, provider)
  if (!isPointed) return <ModelTagPictures tags={tags} t={t} />
  return tags.map((tag) => <ModelTag key={tag} tag={tag} size={10} showLabel={false} />)
})
