import { useTranslation } from 'react-i18next'

import { Slider } from '@renderer/components/kit'
import {
  SettingGroup,
  SettingRow,
  SettingsContentColumn,
  SettingSelect,
  useSetting,
} from '@renderer/components/settings'
import { formatPercent } from '@renderer/i18n/formats'

import { CustomCssDialog } from './CustomCssDialog'
import { SettingFont } from './SettingFont'
import { ThemeColorPicker } from './ThemeColorPicker'
import { ThemeModes } from './ThemeModes'
import { useInstalledFonts } from './useInstalledFonts'

const COLORS = ['#2563EB', '#0F766E', '#7C3AED', '#DB2777', '#EA580C', '#334155']
const MESSAGE_SIZES = { min: 12, max: 22 }
const ZOOM_STEPS = Array.from({ length: 16 }, (_, index) => (index + 5) / 10)

export function AppearanceSettings() {
  const { t } = useTranslation()
  const [color, storeColor] = useSetting('ui.theme_user.color_primary')
  const installed = useInstalledFonts()
  return (
    <SettingsContentColumn title={t('settings.menu.appearance')}>
      <SettingGroup title={t('settings.appearance.colors')}>
        <SettingRow>
          <ThemeModes />
        </SettingRow>
        <SettingRow label={t('settings.theme.color')}>
          <ThemeColorPicker
            value={color}
            presets={COLORS}
            ariaLabel={t('settings.theme.color')}
            onChange={(next) => void storeColor(next)}
          />
        </SettingRow>
      </SettingGroup>
      <SettingGroup title={t('settings.appearance.text')}>
        <SettingFont
          preference="ui.theme_user.font_family"
          label={t('settings.appearance.font')}
          installed={installed}
        />
        <SettingFont
          preference="ui.theme_user.code_font_family"
          label={t('settings.appearance.code_font')}
          installed={installed}
        />
        <MessageSize />
      </SettingGroup>
      <SettingGroup title={t('settings.appearance.window')}>
        <Zoom />
        <SettingRow label={t('settings.appearance.css')} help={t('settings.appearance.css_help')}>
          <CustomCssDialog />
        </SettingRow>
      </SettingGroup>
    </SettingsContentColumn>
  )
}

function MessageSize() {
  const { t } = useTranslation()
  const [size, store] = useSetting('chat.message.font_size')
  return (
    <SettingRow label={t('settings.appearance.message_size')}>
      {({ 'aria-labelledby': name }) => (
        <div className="flex w-50 items-center gap-4">
          <Slider
            size="sm"
            aria-labelledby={name}
            {...MESSAGE_SIZES}
            value={[size]}
            onValueChange={([next]) => void store(next!)}
          />
          <span aria-hidden className="w-5 text-right text-sm text-muted-foreground tabular-nums">
            {size}
          </span>
        </div>
      )}
    </SettingRow>
  )
}

function Zoom() {
  const { t } = useTranslation()
  const [factor] = useSetting('app.zoom_factor')
  // The browser's own keys have other steps.
  const steps = [...new Set([...ZOOM_STEPS, factor])].toSorted((a, b) => a - b)
  return (
    <SettingSelect
      preference="app.zoom_factor"
      label={t('settings.appearance.zoom')}
      options={steps.map((value) => ({ value, label: formatPercent(value) }))}
    />
  )
}
