import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  EmptyState,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  Spinner,
} from '@renderer/components/kit'
import { SettingGroup, SettingRow, useSetting } from '@renderer/components/settings'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ObsidianSettings')

/** The vault that exports to Obsidian begin with. */
export function ObsidianSettings() {
  const { t } = useTranslation()
  const [defaultVault, setDefaultVault] = useSetting('data.integration.obsidian.default_vault')
  const { vaults, isLoading, error } = useVaults(defaultVault, setDefaultVault)
  return (
    <SettingGroup title={t('settings.data.obsidian.title')}>
      <SettingRow label={t('settings.data.obsidian.default_vault')}>
        {(field) => {
          if (isLoading) return <Spinner aria-label={t('common.loading')} />
          if (vaults.length === 0) {
            const description = error || t('settings.data.obsidian.default_vault_no_vaults')
            return <EmptyState compact className="p-0" preset="no-resource" description={description} />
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

function useVaults(defaultVault: string, setDefaultVault: (name: string) => Promise<unknown>) {
  const { t } = useTranslation()
  const [state, setState] = useState<{ vaults: { name: string }[]; isLoading: boolean; error?: string }>({
    vaults: [],
    isLoading: true,
  })
  useEffect(() => {
    let isActive = true
    const fetchVaults = async () => {
      try {
        const vaults = await ipcApi.request('export.obsidian.get_vaults')
        if (!isActive) return
        setState({ vaults, isLoading: false })
        const [first] = vaults
        if (first && !defaultVault) await setDefaultVault(first.name)
      } catch (error) {
        logger.error('Failed to fetch Obsidian vaults', error)
        if (!isActive) return
        setState({
          vaults: [],
          isLoading: false,
          error: t('settings.data.obsidian.default_vault_fetch_error'),
        })
      }
    }
    void fetchVaults()
    return () => {
      isActive = false
    }
  }, [defaultVault, setDefaultVault, t])
  return state
}
