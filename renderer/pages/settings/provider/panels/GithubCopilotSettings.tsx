import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Slider } from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'

import { useSaveProvider } from './useSaveProvider'

const MOST_SECONDS = 60

/** GitHub blocks who asks too often, so people may set a pause between two requests. */
export function GithubCopilotSettings({ providerId }: { providerId: string }) {
  const { t } = useTranslation()
  const { provider, save } = useSaveProvider(providerId)
  const stored = provider?.settings.rateLimit ?? 0
  const [draft, setDraft] = useState<number>()
  const seconds = draft ?? stored
  return (
    <SettingRow
      label={t('settings.provider.copilot.rate_limit')}
      help={t('settings.models.check.seconds', { count: seconds })}
    >
      <Slider
        aria-label={t('settings.provider.copilot.rate_limit')}
        className="w-56"
        min={0}
        max={MOST_SECONDS}
        step={1}
        value={[seconds]}
        onValueChange={([next]) => setDraft(next)}
        onValueCommit={async ([rateLimit]) => {
          await save('save Copilot rate limit', { providerSettings: { rateLimit } })
          // Stored, or taken back: either way the stored one is right.
          setDraft(undefined)
        }}
      />
    </SettingRow>
  )
}
