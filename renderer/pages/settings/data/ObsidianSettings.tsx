import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Spinner,
} from '@renderer/components/kit'
import { SettingGroup, SettingRow, useSetting } from '@renderer/components/settings'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'

/** The vault that exports to Obsidian begin with. */
export function ObsidianSettings() {
  const { t } = useTranslation()
  const [defaultVault, setDefaultVault] = useSetting('data.integration.obsidian.default_vault')
  const { data: vaults, error } = useIpcQuery('export.obsidian.get_vaults')
  const first = vaults?.[0]?.name
  useEffect(() => {
    if (first && !defaultVault) void setDefaultVault(first)
  }, [first, defaultVault, setDefaultVault])
  return (
    <SettingGroup title={t('settings.data.obsidian.title')}>
      <SettingRow label={t('settings.data.obsidian.default_vault')}>
        {(field) => {
          if (!vaults && !error) return <Spinner aria-label={t('common.loading')} />
          if (!vaults?.length) {
            const description = t(
              `settings.data.obsidian.default_vault_${error ? 'fetch_error' : 'no_vaults'}`,
            )
            return <span className="text-sm text-muted-foreground">{description}</span>
          }
          return (
            <Select value={defaultVault} onValueChange={(name) => void setDefaultVault(name)}>
              <SelectTrigger {...field} size="sm" className="max-w-full min-w-44">
                <SelectValue placeholder={t('settings.data.obsidian.default_vault_placeholder')}>
                  {/* One that is gone stays chosen, and must be seen to be. */}
                  {defaultVault || undefined}
                </SelectValue>
              </SelectTrigger>
              <SelectContent align="end">
                {vaults.map(({ name }) => (
                  <SelectItem key={name} value={name}>
                    {name}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          )
        }}
      </SettingRow>
    </SettingGroup>
  )
}
