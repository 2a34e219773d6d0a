import type { BinaryInstallSettings } from '@shared/data/preference'
import { isWebAddress } from '@shared/utils/externalUrl'
import { ChevronDownIcon } from 'lucide-react'
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  Input,
} from '@renderer/components/kit'
import {
  SettingGroup,
  SettingInput,
  SettingRow,
  SettingToggle,
  useSetting,
} from '@renderer/components/settings'
import { labelled } from '@renderer/i18n/formats'
import { toPlainAddress } from '@renderer/services/webAddress'

import { registryForCommand } from '../mcp/registries'

interface UrlPreset {
  /** Empty: what the tools take by themselves. */
  url: string
  label?: string
}

/** The first of each list is what the tools take by themselves. */
const presetsFor = (command: string): UrlPreset[] => [
  { url: '' },
  ...(registryForCommand(command) ?? []).slice(1).map(({ name, url }) => ({ url, label: name })),
]

const SOURCES = [
  { key: 'githubMirror', labelKey: 'settings.dependencies.settings.github_mirror', presets: [{ url: '' }] },
  { key: 'npmRegistry', labelKey: 'settings.dependencies.settings.npm_registry', presets: presetsFor('npm') },
  {
    key: 'pipIndexUrl',
    labelKey: 'settings.dependencies.settings.pip_index_url',
    presets: presetsFor('pip'),
  },
] as const

/** Where installations get their files. It counts from the next one on. */
export function DownloadSources() {
  const { t } = useTranslation()
  const [settings, store] = useSetting('feature.binary.install_settings')
  const change = (next: Partial<BinaryInstallSettings>) => store({ ...settings, ...next })
  return (
    <SettingGroup title={t('settings.dependencies.settings.title')}>
      {SOURCES.map(({ key, labelKey, presets }) => (
        <UrlPresetField
          key={key}
          label={t(labelKey)}
          value={settings[key]}
          presets={presets}
          onCommit={(url) => void change({ [key]: url })}
        />
      ))}
      <SettingInput
        label={t('settings.dependencies.settings.github_token')}
        help={t('settings.dependencies.settings.github_token_help')}
        value={settings.githubToken}
        onStore={(githubToken) => change({ githubToken })}
        input={{ type: 'password', autoComplete: 'off' }}
      />
      <SettingToggle
        label={t('settings.dependencies.settings.verify_signatures')}
        isOn={settings.verifySignatures}
        onChange={(verifySignatures) => change({ verifySignatures })}
      />
    </SettingGroup>
  )
}

interface UrlPresetFieldProps {
  label: string
  value: string
  presets: readonly UrlPreset[]
  /** With an address, or with nothing for the usual one. */
  onCommit: (url: string) => void
}

/** A web address, typed or chosen. */
export function UrlPresetField({ label, value, presets, onCommit }: UrlPresetFieldProps) {
  const { t } = useTranslation()
  const hintId = useId()
  const [draft, setDraft] = useState<string>()
  const text = draft ?? value
  const isInvalid = text.trim() !== '' && !isWebAddress(toPlainAddress(text))
  const commit = (url: string) => {
    if (url && !isWebAddress(url)) return
    setDraft(undefined)
    if (url !== value) onCommit(url)
  }
  return (
    <SettingRow
      label={label}
      error={isInvalid && <span id={hintId}>{t('settings.dependencies.settings.invalid_url')}</span>}
    >
      {(field) => (
        <span className="flex items-center gap-1">
          <Input
            {...field}
            type="url"
            spellCheck={false}
            value={text}
            placeholder={t('settings.dependencies.settings.preset_default')}
            aria-invalid={isInvalid}
            className="h-8 w-64 text-sm"
            onChange={(event) => setDraft(event.target.value)}
            onBlur={(event) => commit(toPlainAddress(event.target.value))}
          />
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <Button
                variant="ghost"
                size="icon-sm"
                aria-label={labelled(label, t('settings.dependencies.settings.presets'))}
              >
                <ChevronDownIcon aria-hidden />
              </Button>
            </DropdownMenuTrigger>
            <DropdownMenuContent align="end">
              {presets.map((preset) => (
                <DropdownMenuItem key={preset.url || '__default__'} onSelect={() => commit(preset.url)}>
                  <span className="flex flex-col">
                    <span>{preset.label ?? t('settings.dependencies.settings.preset_default')}</span>
                    {preset.url && <span className="text-xs text-muted-foreground">{preset.url}</span>}
                  </span>
                </DropdownMenuItem>
              ))}
            </DropdownMenuContent>
          </DropdownMenu>
        </span>
      )}
    </SettingRow>
  )
}
