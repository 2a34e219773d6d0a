import type { BinaryToolSnapshot } from '@shared/data/binary'
import { FolderOpenIcon, Trash2Icon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import {
  BinaryInstallFailureRow,
  BinaryInstallingHint,
  interpretBinarySnapshot,
} from '@renderer/components/binary'
import { Button, IconButton } from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

interface ToolRowProps {
  name: string
  /** What is installed under the name, where the person has chosen it. */
  tool: string | undefined
  /** What it is good for, in a few words. */
  purpose: string | undefined
  snapshot: BinaryToolSnapshot | undefined
  latest: string | undefined
  onInstall: (targetVersion?: string) => void
  onRemove: () => void
  onShowError: (message: string, action: 'install' | 'remove') => void
}

export function ToolRow({
  name,
  tool,
  purpose,
  snapshot,
  latest,
  onInstall,
  onRemove,
  onShowError,
}: ToolRowProps) {
  const { t } = useTranslation()
  const view = interpretBinarySnapshot(snapshot, { latest })
  const { source, systemPath, resolvedPath, applicationStatus, hasUpdate } = view
  const operation = snapshot?.operation
  const isWorking = operation?.status === 'installing' || operation?.status === 'removing'
  const failure = operation?.status === 'failed' ? operation : undefined
  const isDamaged = applicationStatus === 'broken' || applicationStatus === 'conflict'
  const canRemove = tool !== undefined || applicationStatus === 'applied' || applicationStatus === 'broken'
  const version = view.installedVersion ?? view.applicationVersion
  const words = [
    purpose,
    tool !== name && tool,
    // What is known at once holds the place until the rest comes.
    snapshot && t(`settings.dependencies.source.${source}`),
    hasUpdate ? `${version} → ${latest}` : version,
  ].filter(Boolean)
  return (
    <SettingRow
      label={name}
      help={
        words.length > 0 && (
          <span title={systemPath} className="select-text">
            {words.join(' · ')}
          </span>
        )
      }
      error={isDamaged && t(`settings.dependencies.status.${applicationStatus}`)}
    >
      <span className="flex items-center gap-1">
        {resolvedPath && (
          <IconButton
            label={t('settings.dependencies.open_folder')}
            onClick={() => openFolderOf(resolvedPath)}
          >
            <FolderOpenIcon aria-hidden />
          </IconButton>
        )}
        {canRemove && (
          <IconButton label={t('settings.dependencies.remove')} disabled={isWorking} onClick={onRemove}>
            <Trash2Icon aria-hidden />
          </IconButton>
        )}
        {hasUpdate ? (
          <Button
            size="sm"
            variant="outline"
            loading={isWorking}
            onClick={() => onInstall(latest ?? 'latest')}
          >
            {t('settings.dependencies.update')}
          </Button>
        ) : (
          snapshot &&
          (!view.installed || isDamaged || isWorking || failure?.action === 'install') && (
            <Button
              size="sm"
              variant="outline"
              loading={isWorking}
              onClick={() => onInstall(failure?.action === 'install' ? failure.targetVersion : undefined)}
            >
              {t(failure ? 'common.retry' : 'settings.dependencies.install')}
            </Button>
          )
        )}
      </span>
      {operation?.status === 'installing' && (
        <div className="w-full">
          <BinaryInstallingHint />
        </div>
      )}
      {failure && (
        <div className="w-full">
          <BinaryInstallFailureRow
            error={failure.error}
            action={failure.action}
            onShowError={() => onShowError(failure.error, failure.action)}
          />
        </div>
      )}
    </SettingRow>
  )
}

function openFolderOf(path: string): void {
  ipcApi.request('system.shell.open_path', path.replace(/[\\/][^\\/]*$/, '')).catch(tellFailure)
}
