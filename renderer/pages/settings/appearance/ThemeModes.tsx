import { ThemeMode } from '@shared/data/preference'
import { MonitorIcon, MoonIcon, SunIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'
import { useTheme } from '@renderer/hooks/useTheme'

const modes = [
  {
    value: ThemeMode.system,
    labelKey: 'settings.theme.system',
    icon: MonitorIcon,
    themes: ['light', 'dark'],
  },
  { value: ThemeMode.light, labelKey: 'settings.theme.light', icon: SunIcon, themes: ['light'] },
  { value: ThemeMode.dark, labelKey: 'settings.theme.dark', icon: MoonIcon, themes: ['dark'] },
] as const

/** Light, dark, or as the system is: each shown as it looks. */
export function ThemeModes() {
  const { t } = useTranslation()
  const { settedTheme, setTheme } = useTheme()
  return (
    <div role="group" aria-label={t('settings.theme.title')} className="grid w-full grid-cols-3 gap-3 py-2">
      {modes.map(({ value, labelKey, icon: Glyph, themes }) => (
        <button
          key={value}
          type="button"
          aria-label={t(labelKey)}
          aria-pressed={value === settedTheme}
          className="group flex min-w-0 flex-col gap-2.5 rounded-xl text-sm text-muted-foreground aria-pressed:text-foreground"
          onClick={() => setTheme(value)}
        >
          <span
            className={cn(
              'flex h-24 w-full overflow-hidden rounded-xl border',
              'group-aria-pressed:border-primary group-aria-pressed:ring-1 group-aria-pressed:ring-primary',
            )}
          >
            {themes.map((theme) => (
              <Preview key={theme} theme={theme} />
            ))}
          </span>
          <span className="flex min-w-0 items-center justify-center gap-1.5">
            <Glyph aria-hidden size={14} className="shrink-0" />
            <span className="min-w-0 text-balance">{t(labelKey)}</span>
          </span>
        </button>
      ))}
    </div>
  )
}

/** The frame with the sheet on it: a question and the lines of an answer. */
function Preview({ theme }: { theme: 'light' | 'dark' }) {
  return (
    <span aria-hidden className={cn(theme, 'flex min-w-0 flex-1 bg-sidebar pt-3 pl-5')}>
      <span className="flex flex-1 flex-col gap-2 rounded-tl-md border-t border-l bg-background p-2.5">
        <span className="h-1.5 w-1/2 self-end rounded-full bg-secondary" />
        <span className="h-1 w-4/5 rounded-full bg-muted-foreground/50" />
        <span className="h-1 w-3/5 rounded-full bg-muted-foreground/50" />
      </span>
    </span>
  )
}
