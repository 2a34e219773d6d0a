import { BugIcon, type LucideIcon, MessageSquareIcon, MonitorIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { isMac, isWin } from '@renderer/components/kit'
import { SettingGroup, SettingsContentColumn } from '@renderer/components/settings'
import { useAppInfo } from '@renderer/hooks/useAppInfo'
import { ipcApi } from '@renderer/services/ipcApi'
import { openRoute } from '@renderer/services/openRoute'
import { tellFailure } from '@renderer/services/tellFailure'

import { AboutActionRow } from './AboutActionRow'
import { DiagnosticBundleDialog } from './DiagnosticBundleDialog'
import { UpdateRow, UpdateSettings, useHasUpdater } from './UpdateSettings'

/** Which program this is, and help when something is wrong with it. */
export function AboutSettings() {
  const { t } = useTranslation()
  const hasUpdater = useHasUpdater()
  const { data: info } = useAppInfo()
  const system = isMac ? 'macOS' : isWin ? 'Windows' : 'Linux'
  return (
    <SettingsContentColumn title={t('settings.menu.about')}>
      <SettingGroup>
        <PlatformItem
          icon={MonitorIcon}
          label={
            <>
              <strong className="font-medium">Vorelith</strong>
              {info && (
                <span className="block text-xs text-muted-foreground select-text">
                  {t('settings.about.version', { version: info.version })}
                </span>
              )}
            </>
          }
          trailing={<span className="text-xs text-muted-foreground">{[system, info?.arch].join(' ')}</span>}
        />
        {hasUpdater && <UpdateRow />}
        <AboutActionRow
          icon={BugIcon}
          title={t('settings.about.diagnostics.title')}
          actionLabel={t('settings.about.diagnostics.export')}
          onAction={() => void DiagnosticBundleDialog.show({ version: info?.version })}
        />
        <AboutActionRow
          icon={MessageSquareIcon}
          title={t('settings.about.feedback.title')}
          actionLabel={t('settings.about.feedback.write')}
          onAction={() => void openFeedback()}
        />
      </SettingGroup>
      {hasUpdater && <UpdateSettings />}
    </SettingsContentColumn>
  )
}

/** The application's own assistant takes it down. */
async function openFeedback(): Promise<void> {
  try {
    const { id } = await ipcApi.request('ai.agent.feedback.create_session')
    openRoute('/app/agents', { sessionId: id, intent: 'feedback' })
  } catch (error) {
    tellFailure(
      error,
      'settings.about.feedback.agent_error',
      'Failed to prepare Vorelith Assistant feedback session',
    )
  }
}

function PlatformItem({
  icon: Icon,
  label,
  trailing,
}: {
  icon: LucideIcon
  label: ReactNode
  trailing?: ReactNode
}) {
  return (
    <div data-ui="settings.platform-item" className="flex min-h-12 items-center gap-3 px-4 py-2 text-sm">
      <Icon size={16} aria-hidden className="text-icon" />
      <span className="min-w-0 grow">{label}</span>
      {trailing}
    </div>
  )
}
