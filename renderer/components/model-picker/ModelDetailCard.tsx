import type { Model, ModelPricing } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { type PointerEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { HoverCard, HoverCardContent, HoverCardTrigger } from '@renderer/components/kit'

import { getModelDisplayTags, ModelTag } from './modelTags'

const CARD_WIDTH = 336
const OPEN_DELAY_MS = 500
const CLOSE_DELAY_MS = 100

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

/**
 * Tells more of a model while the pointer rests on its row. A row has its card only once somebody has waited for it: each
 * letter of a search draws twenty rows.
 */
export function ModelSelectorDetailCard({
  item,
  provider,
  portalContainer,
  children,
}: ModelSelectorDetailCardProps) {
  const row = useRef<HTMLDivElement>(null)
  const card = useRef<HTMLDivElement>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [side, setSide] = useState<'left' | 'right'>('right')
  const [isOpen, setIsOpen] = useState<boolean>()
  useEffect(() => () => clearTimeout(timer.current), [])

  const open = () => {
    if (row.current) setSide(getDetailCardSide(row.current))
    setIsOpen(true)
  }
  const close = () => {
    // Somebody copies from it.
    const selection = getSelection()
    if (selection?.isCollapsed === false && card.current?.contains(selection.anchorNode)) return
    setIsOpen((wasOpen) => wasOpen && false)
  }
  // The card floats beside the row and counts as a part of it: on the way there the pointer leaves for a moment.
  const follow = ({ type, pointerType }: PointerEvent) => {
    if (pointerType === 'touch') return
    clearTimeout(timer.current)
    timer.current =
      type === 'pointerenter' ? setTimeout(open, OPEN_DELAY_MS) : setTimeout(close, CLOSE_DELAY_MS)
  }
  return (
    <div ref={row} className="relative" onPointerEnter={follow} onPointerLeave={follow}>
      {children}
      {isOpen !== undefined && (
        <HoverCard open={isOpen} onOpenChange={setIsOpen}>
          <HoverCardTrigger asChild>
            <span aria-hidden className="pointer-events-none absolute inset-0" />
          </HoverCardTrigger>
          <HoverCardContent
            ref={card}
            portalContainer={portalContainer}
            side={side}
            align="start"
            sideOffset={12}
            collisionPadding={8}
            className="w-92 max-w-(--radix-hover-card-content-available-width) p-3"
            onPointerLeave={leaveToRow}
          >
            <ModelDetails item={item} provider={provider} />
          </HoverCardContent>
        </HoverCard>
      )}
    </div>
  )
}

/** The row knows better whether the pointer is gone. */
const leaveToRow = (event: PointerEvent) => event.preventDefault()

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
