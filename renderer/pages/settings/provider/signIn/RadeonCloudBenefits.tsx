import { ExternalLinkIcon, GiftIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { SettingHelpLink, SettingHelpText } from '@renderer/components/settings'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'

/** The service has offers for new accounts, on a page of its own. */
export function RadeonCloudBenefits() {
  const { t, i18n } = useTranslation()
  const query = { providerId: 'radeon-cloud', language: i18n.language }
  const { data: pages } = useIpcQuery('oauth.get_account_pages', query, { freshFor: Infinity })
  if (!pages?.offers) return null
  return (
    <div
      role="note"
      data-ui="settings.radeon-cloud-benefits.note"
      className="flex items-start gap-3 rounded-xl border bg-card px-4 py-3"
    >
      <GiftIcon size={16} aria-hidden className="mt-0.5 shrink-0 text-primary" />
      <div className="flex min-w-0 flex-col gap-0.5">
        <span className="text-sm">{t('settings.provider.radeon_cloud.benefits.title')}</span>
        <SettingHelpText>{t('settings.provider.radeon_cloud.benefits.description')}</SettingHelpText>
        <SettingHelpLink href={pages.offers} className="inline-flex items-center gap-1 text-xs">
          {t('settings.provider.radeon_cloud.benefits.cta')}
          <ExternalLinkIcon size={12} aria-hidden />
        </SettingHelpLink>
      </div>
    </div>
  )
}
