import { CodeCli } from '@shared/data/preference'
import { DownloadIcon, PlayIcon, Trash2Icon } from 'lucide-react'
import { type ComponentProps, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  type BinaryInstallError,
  BinaryInstallErrorDialog,
  BinaryInstallFailureRow,
  BinaryInstallingHint,
} from '@renderer/components/binary'
import { Alert, Button, IconButton, Scrollbar, SearchInput } from '@renderer/components/kit'
import { openRoute } from '@renderer/services/openRoute'

import { type CliConnection, describeConnection } from './config/tools'
import { OpenClawSettings } from './openclaw/OpenClawSettings'
import { ConfigList, getAddProviderHintKey } from './providers/ConfigList'
import { CliIcon } from './tools/CliIcon'
import type { CliStatus } from './tools/useCliVersionStatuses'

/** From this many on, they are searched. */
const SEARCHED_FROM = 8

interface CodeCliContentPanelProps {
  cliTool: CodeCli
  toolName: string
  status: CliStatus | undefined
  isBusy: boolean
  onInstall: (targetVersion?: string) => void
  onUpgrade: () => void
  onRemove: () => void
  onLaunch: () => void
  /** Absent for tools that take no model of ours. */
  list?: Omit<ComponentProps<typeof ConfigList>, 'selectedCliTool' | 'toolName' | 'searchTerm'> | undefined
  /** Where the tool's files lead instead of to the chosen provider. */
  foreignConnection: CliConnection | null
  onTakeOver: () => void
  /** The chosen provider was removed or switched off; the tool's files still hold it. */
  isProviderMissing: boolean
  onSwitchOff: () => void
}

/** One tool: whether it is there, what it works with, and its start. */
export function CodeCliContentPanel({
  cliTool,
  toolName,
  status,
  isBusy,
  onInstall,
  onUpgrade,
  onRemove,
  onLaunch,
  list,
  foreignConnection,
  onTakeOver,
  isProviderMissing,
  onSwitchOff,
}: CodeCliContentPanelProps) {
  const { t } = useTranslation()
  const [searchTerm, setSearchTerm] = useState('')
  const [shownError, setShownError] = useState<BinaryInstallError | null>(null)
  const { operation } = status ?? {}
  const isWorking = isBusy || operation?.status === 'installing' || operation?.status === 'removing'
  const failure = operation?.status === 'failed' && !isBusy ? operation : undefined
  return (
    <Scrollbar className="h-full">
      <div className="mx-auto flex max-w-180 flex-col gap-5 px-6 pb-16">
        <header className="flex min-h-(--navbar-height) flex-wrap items-center gap-3 py-1">
          <CliIcon id={cliTool} size={28} />
          <div className="min-w-0 grow basis-32">
            <h1 className="truncate text-sm font-semibold">{toolName}</h1>
            <StatusLine status={status} />
          </div>
          <div className="flex items-center gap-2">
            {status && !status.installed && (
              <Button
                variant="outline"
                size="sm"
                loading={isWorking}
                onClick={() => onInstall(failure?.action === 'install' ? failure.targetVersion : undefined)}
              >
                <DownloadIcon aria-hidden />
                {t('settings.dependencies.install')}
              </Button>
            )}
            {status?.canUpgrade && (
              <Button variant="outline" size="sm" loading={isWorking} onClick={onUpgrade}>
                {t('settings.dependencies.update')}
              </Button>
            )}
            {status?.applicationStatus && ['applied', 'broken'].includes(status.applicationStatus) && (
              <IconButton disabled={isWorking} label={t('settings.dependencies.remove')} onClick={onRemove}>
                <Trash2Icon aria-hidden />
              </IconButton>
            )}
            <Button size="sm" onClick={onLaunch}>
              <PlayIcon aria-hidden />
              {t('code.launch.label')}
            </Button>
          </div>
          {isWorking && operation?.status !== 'removing' && (
            <div className="w-full">
              <BinaryInstallingHint />
            </div>
          )}
          {failure && (
            <div className="w-full">
              <BinaryInstallFailureRow
                error={failure.error}
                action={failure.action}
                onShowError={() =>
                  setShownError({ name: toolName, message: failure.error, action: failure.action })
                }
              />
            </div>
          )}
        </header>
        {foreignConnection && (
          <Alert
            type="warning"
            description={t('code.foreign_connection', {
              toolName,
              target: describeConnection(foreignConnection),
            })}
            action={
              <Button size="sm" variant="outline" onClick={onTakeOver}>
                {t('code.take_over')}
              </Button>
            }
          />
        )}
        {isProviderMissing && (
          <Alert
            type="warning"
            description={t('code.missing_provider', { toolName })}
            action={
              <Button size="sm" variant="outline" onClick={onSwitchOff}>
                {t('code.switch_off')}
              </Button>
            }
          />
        )}
        {list ? (
          <section className="flex flex-col gap-3">
            {list.providers.length >= SEARCHED_FROM && (
              <SearchInput
                size="sm"
                placeholder={t('common.search')}
                value={searchTerm}
                onValueChange={setSearchTerm}
              />
            )}
            <ConfigList {...list} selectedCliTool={cliTool} toolName={toolName} searchTerm={searchTerm} />
            <button
              type="button"
              className="w-fit self-center text-xs text-muted-foreground underline-offset-4 hover:text-foreground hover:underline"
              onClick={() => openRoute('/settings/provider')}
            >
              {t(getAddProviderHintKey(cliTool))}
            </button>
          </section>
        ) : cliTool === CodeCli.OPENCLAW ? (
          <OpenClawSettings isInstalled={status?.installed ?? false} />
        ) : (
          <p className="text-sm text-muted-foreground">{t('code.sets_up_itself', { toolName })}</p>
        )}
      </div>
      <BinaryInstallErrorDialog error={shownError} onOpenChange={(isOpen) => isOpen || setShownError(null)} />
    </Scrollbar>
  )
}

function StatusLine({ status }: { status: CliStatus | undefined }) {
  const { t } = useTranslation()
  if (!status) return <p className="h-4" />
  const { source, current, latest, canUpgrade, path } = status
  const words = [t(`settings.dependencies.source.${source}`), canUpgrade ? `${current} → ${latest}` : current]
  return (
    <p title={path} className="truncate text-xs text-muted-foreground">
      {words.filter(Boolean).join(' · ')}
    </p>
  )
}
