import type { Model, ModelPricing } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { type ReactNode, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { HoverCard, HoverCardContent, HoverCardTrigger } from '@renderer/components/kit'

import { getModelDisplayTags, ModelTag } from './modelTags'

const CARD_WIDTH = 336
const OPEN_DELAY_MS = 500

/** Beside the row, where there is room. */
export function getDetailCardSide(trigger: Element): 'left' | 'right' {
  const { left, right } = trigger.getBoundingClientRect()
  const rightRoom = window.innerWidth - right
  if (rightRoom >= CARD_WIDTH) return 'right'
  return left >= CARD_WIDTH || left > rightRoom ? 'left' : 'right'
}

interface DetailedModel {
  model: Model
  providerName: string
}

interface ModelSelectorDetailCardProps {
  item: DetailedModel
  provider: Provider
  portalContainer: HTMLElement | null
  /** The row. */
  children: ReactNode
}

/** Tells more of a model while the pointer rests on its row. */
export function ModelSelectorDetailCard({
  item,
  provider,
  portalContainer,
  children,
}: ModelSelectorDetailCardProps) {
  const trigger = useRef<HTMLDivElement>(null)
  const [side, setSide] = useState<'left' | 'right'>('right')
  return (
    <HoverCard
      openDelay={OPEN_DELAY_MS}
      closeDelay={100}
      onOpenChange={(isOpen) => {
        if (isOpen && trigger.current) setSide(getDetailCardSide(trigger.current))
      }}
    >
      <HoverCardTrigger asChild>
        <div ref={trigger}>{children}</div>
      </HoverCardTrigger>
      <HoverCardContent
        portalContainer={portalContainer}
        side={side}
        align="start"
        sideOffset={12}
        collisionPadding={8}
        className="w-84 max-w-(--radix-hover-card-content-available-width) p-3"
      >
        <ModelDetails item={item} provider={provider} />
      </HoverCardContent>
    </HoverCard>
  )
}

function ModelDetails({
  item: { model, providerName },
  provider,
}: {
  item: DetailedModel
  provider: Provider
}) {
  const { t, i18n } = useTranslation()
  const tokens = (count: number | undefined) => count && t('models.detail.tokens', { count })
  const price = (tier: ModelPricing['input'] | undefined) => {
    if (tier?.perMillionTokens == null) return null
    return t('models.detail.per_million', {
      price: formatPrice(tier.perMillionTokens, tier.currency, i18n.language),
    })
  }
  const tags = getModelDisplayTags(model, {}, provider)
  return (
    <div className="flex flex-col gap-2 text-sm">
      <div className="font-medium wrap-anywhere">{model.name}</div>
      {model.description && <p className="line-clamp-3 text-muted-foreground">{model.description}</p>}
      {tags.length > 0 && (
        <div className="flex flex-wrap gap-1">
          {tags.map((tag) => (
            <ModelTag key={tag} tag={tag} size={11} showLabel showTooltip={false} />
          ))}
        </div>
      )}
      <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1">
        <DetailRow label={t('settings.models.add.model_id')} value={model.apiModelId} />
        <DetailRow label={t('models.detail.provider')} value={providerName} />
        <DetailRow
          label={t('settings.models.add.context_window.label')}
          value={tokens(model.contextWindow)}
        />
        <DetailRow
          label={t('settings.models.add.max_output_tokens.label')}
          value={tokens(model.maxOutputTokens)}
        />
        <DetailRow label={t('models.detail.input_price')} value={price(model.pricing?.input)} />
        <DetailRow label={t('models.detail.output_price')} value={price(model.pricing?.output)} />
      </dl>
    </div>
  )
}

function DetailRow({ label, value }: { label: ReactNode; value: ReactNode }) {
  if (value === undefined || value === null || value === '') return null
  return (
    <>
      <dt className="text-muted-foreground">{label}</dt>
      <dd className="text-right wrap-anywhere">{value}</dd>
    </>
  )
}

/** Small prices keep the digits that tell them apart. */
function formatPrice(price: number, currency: string, language: string): string {
  const isCode = /^[A-Za-z]{3}$/.test(currency)
  const number = new Intl.NumberFormat(language, {
    ...(isCode && { style: 'currency', currency, currencyDisplay: 'narrowSymbol' }),
    minimumFractionDigits: 0,
    maximumFractionDigits: 4,
  }).format(price)
  return isCode ? number : `${currency}${number}`
}
