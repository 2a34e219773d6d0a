import { ChevronLeftIcon, ChevronRightIcon } from 'lucide-react'
import { type ReactNode, startTransition, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, chooseByArrows, cn } from '@renderer/components/kit'

import { getTypeFilterLook, MODEL_TYPE_FILTERS } from './modelFilters'

export interface ExtraTab<Value extends string> {
  value: Value
  label: string
  count: number
  destructive?: boolean
}

interface ModelTypeFilterTabsProps<Value extends string> {
  value: Value
  onValueChange: (value: Value) => void
  counts: Readonly<Record<string, number>>
  extraTabs?: readonly ExtraTab<Value>[]
  className?: string
  listClassName?: string
}

/** Always the same ones: a letter of a search changes the counts alone. */
const icons = Object.fromEntries(
  MODEL_TYPE_FILTERS.map((filter) => {
    const { icon: Icon } = getTypeFilterLook(filter)
    return [filter, <Icon key={filter} size={14} aria-hidden />]
  }),
)

/** Kinds of models, with how many there are of each. */
export function ModelTypeFilterTabs<Value extends string>({
  value,
  onValueChange,
  counts,
  extraTabs = [],
  className,
  listClassName,
}: ModelTypeFilterTabsProps<Value>) {
  const { t } = useTranslation()
  // The tab answers at once; the long list below follows when it can.
  const [shown, setShown] = useState({ given: value, chosen: value })
  if (shown.given !== value) setShown({ given: value, chosen: value })
  const choose = (next: string) => {
    setShown({ given: value, chosen: next as Value })
    startTransition(() => onValueChange(next as Value))
  }
  const tabs: { value: string; label: string; count: number; icon?: ReactNode; destructive?: boolean }[] = [
    { value: 'all', label: t('models.all'), count: counts['all'] ?? 0 },
    ...extraTabs,
    ...MODEL_TYPE_FILTERS.map((filter) => {
      const label = t(getTypeFilterLook(filter).labelKey)
      return { value: filter, label, count: counts[filter] ?? 0, icon: icons[filter] }
    }),
  ]
  return (
    <HorizontalScrollContainer className={className}>
      <div
        // Not tabs: Orca goes to the chosen one as soon as it appears.
        role="radiogroup"
        aria-label={t('settings.models.add.type')}
        className={cn('flex w-max gap-1', listClassName)}
        onKeyDown={(event) => chooseByArrows(event, '[role=radio]')}
      >
        {tabs.map((tab) => {
          const isChosen = tab.value === shown.chosen
          return (
            <button
              key={tab.value}
              type="button"
              role="radio"
              aria-checked={isChosen}
              tabIndex={isChosen ? 0 : -1}
              className={cn(
                'flex h-7 items-center gap-1.5 rounded-full px-2.5 text-xs whitespace-nowrap transition-colors',
                isChosen ? 'bg-secondary font-medium' : 'text-muted-foreground hover:bg-accent',
                tab.destructive && 'text-destructive',
              )}
              onClick={() => choose(tab.value)}
            >
              {tab.icon}
              {tab.label}
              <span aria-hidden className="text-muted-foreground tabular-nums in-aria-checked:text-inherit">
                {tab.count}
              </span>
            </button>
          )
        })}
      </div>
    </HorizontalScrollContainer>
  )
}

const SCROLL_POSITION_TOLERANCE = 1

/** Scrolls sideways, with a button at each end beyond which there is more. */
function HorizontalScrollContainer({ className, children }: { className?: string; children: ReactNode }) {
  const { t } = useTranslation()
  const scroller = useRef<HTMLDivElement>(null)
  const [hasMore, setHasMore] = useState({ left: false, right: false })
  const look = () => {
    if (!scroller.current) return // The page was hidden meanwhile.
    const { scrollLeft, scrollWidth, clientWidth } = scroller.current
    const left = scrollLeft > SCROLL_POSITION_TOLERANCE
    const right = scrollLeft + clientWidth < scrollWidth - SCROLL_POSITION_TOLERANCE
    setHasMore((old) => (old.left === left && old.right === right ? old : { left, right }))
  }
  useEffect(() => {
    const observer = new ResizeObserver(look)
    observer.observe(scroller.current!)
    observer.observe(scroller.current!.firstElementChild!)
    return () => observer.disconnect()
  }, [])
  const scroll = (direction: number) =>
    scroller.current?.scrollBy({ left: direction * scroller.current.clientWidth * 0.8, behavior: 'smooth' })
  return (
    <div className={cn('relative min-w-0', className)}>
      <div ref={scroller} className="overflow-x-auto [scrollbar-width:none]" onScroll={look}>
        {children}
      </div>
      {hasMore.left && (
        <ScrollButton
          side="left"
          label={t('settings.models.filter.scroll_left')}
          onClick={() => scroll(-1)}
        />
      )}
      {hasMore.right && (
        <ScrollButton
          side="right"
          label={t('settings.models.filter.scroll_right')}
          onClick={() => scroll(1)}
        />
      )}
    </div>
  )
}

function ScrollButton({
  side,
  label,
  onClick,
}: {
  side: 'left' | 'right'
  label: string
  onClick: () => void
}) {
  const Icon = side === 'left' ? ChevronLeftIcon : ChevronRightIcon
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      aria-label={label}
      className={cn('absolute top-0 bg-background', side === 'left' ? 'left-0' : 'right-0')}
      onClick={onClick}
    >
      <Icon aria-hidden />
    </Button>
  )
}
