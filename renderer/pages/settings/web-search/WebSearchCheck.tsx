import type { WebSearchCapability, WebSearchProviderId } from '@shared/data/preference'
import { CircleCheckIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'

const WEB_SEARCH_CHECK_URL = 'https://example.com'
const WEB_SEARCH_CHECK_KEYWORD = 'test'

interface WebSearchCheckProps {
  providerId: WebSearchProviderId
  capability: WebSearchCapability
}

/** Asks the service once, and says what it says. */
export function WebSearchCheck({ providerId, capability }: WebSearchCheckProps) {
  const { t } = useTranslation()
  const [outcome, setOutcome] = useState<'checking' | 'works' | { failure: string }>()
  const check = async () => {
    setOutcome('checking')
    try {
      await (capability === 'fetchUrls'
        ? ipcApi.request('web_search.fetch_urls', { providerId, urls: [WEB_SEARCH_CHECK_URL] })
        : ipcApi.request('web_search.search_keywords', { providerId, keywords: [WEB_SEARCH_CHECK_KEYWORD] }))
      setOutcome('works')
    } catch (error) {
      setOutcome({ failure: formatErrorMessageWithPrefix(error, t('settings.tool.websearch.check_failed')) })
    }
  }
  const failure = typeof outcome === 'object' ? outcome.failure : undefined
  return (
    <SettingRow
      label={
        outcome === 'works' ? (
          <span role="status" className="flex items-center gap-1.5">
            <CircleCheckIcon size={15} aria-hidden className="text-success" />
            {t('settings.tool.websearch.check_success')}
          </span>
        ) : (
          t('settings.tool.websearch.check_title')
        )
      }
      error={failure}
    >
      <Button size="sm" variant="outline" loading={outcome === 'checking'} onClick={() => void check()}>
        {t('settings.tool.websearch.check')}
      </Button>
    </SettingRow>
  )
}
