import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '@renderer/components/kit'
import { useQuery } from '@renderer/hooks/dataApi'
import { useTabNavigate } from '@renderer/shell/tabs/useRoute'

import type { getWindowRange } from './days'
import type { UsageFormats } from './formats'
import { displayModelId } from './usageLabels'

const MOST_MODELS = 100

interface UnpricedRequestsProps {
  count: number
  range: ReturnType<typeof getWindowRange>
  formats: UsageFormats
}

/** Says that requests have no price, and leads to the models that need one. */
export function UnpricedRequests({ count, range, formats }: UnpricedRequestsProps) {
  const { t } = useTranslation()
  const navigate = useTabNavigate()
  const [isOpen, setIsOpen] = useState(false)
  const { data } = useQuery('/ai-usage-records/stats', {
    query: { ...range, metric: 'requestCount', groupBy: 'model', limit: MOST_MODELS },
    enabled: isOpen,
  })
  const unpriced = data?.buckets.filter((bucket) => bucket.unpricedRequestCount > 0 && bucket.modelId) ?? []
  return (
    <DropdownMenu open={isOpen} onOpenChange={setIsOpen}>
      <DropdownMenuTrigger className="text-left underline decoration-dotted underline-offset-2 hover:text-foreground">
        {t('settings.usage.unpriced', { count })}
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        {unpriced.map(({ providerId, modelId, unpricedRequestCount }) => (
          <DropdownMenuItem
            key={`${providerId} ${modelId}`}
            onSelect={() => {
              const search = new URLSearchParams({ id: providerId ?? '', model: modelId ?? '' })
              navigate(`/settings/provider?${search.toString()}`)
            }}
          >
            <span className="min-w-0 flex-1 truncate">{displayModelId(modelId)}</span>
            <span className="text-muted-foreground tabular-nums">{formats.count(unpricedRequestCount)}</span>
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
