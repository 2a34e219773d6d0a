import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn, ConfirmDialog } from '@renderer/components/kit'
import { formatNumber, formatPercent } from '@renderer/i18n/formats'
import { LEGACY_DOWNLOAD_PAGE } from '@shared/data/legacyNames'
import type { MigrationProgress, MigrationSummary } from '@shared/ipc/migration'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { Confetti } from './Confetti'
import { MigratorProgressList } from './MigratorProgressList'
import { Report } from './Report'
import { StepRail } from './StepRail'
import { actions, useMigration } from './useMigration'

export function MigrationApp() {
  const { t } = useTranslation()
  const { progress, isClosing, stay } = useMigration()
  if (!progress) return null
  return (
    <div className="flex h-dvh bg-background">
      <StepRail stage={progress.stage} />
      <main className="relative flex min-w-0 flex-1 flex-col gap-5 px-8 py-8">
        <Stage progress={progress} />
      </main>
      <ConfirmDialog
        open={isClosing}
        onOpenChange={stay}
        title={t('migration.close.title')}
        description={t('migration.close.message')}
        cancelText={t('migration.close.continue')}
        confirmText={t('migration.close.quit')}
        destructive
        onConfirm={actions.quit}
      />
    </div>
  )
}

function Stage({ progress }: { progress: MigrationProgress }) {
  const { t } = useTranslation()
  const { stage, folder, error, doubt, migrators, report = [], summary } = progress
  switch (stage) {
    case 'introduction':
      return (
        <>
          <Heading title={t('migration.introduction.title')}>
            {t('migration.introduction.description')}
          </Heading>
          <Folder folder={folder} />
          {error && (
            <Problem>
              {error}
              {doubt && (
                <Button
                  variant="link"
                  className="ml-1 h-auto p-0"
                  onClick={() => actions.startInSpiteOf(doubt)}
                >
                  {t('migration.introduction.start_anyway')}
                </Button>
              )}
            </Problem>
          )}
          <Buttons>
            <SkipButton />
            <Button autoFocus onClick={actions.start}>
              {t(doubt === 'incomplete' ? 'migration.again' : 'migration.introduction.start')}
            </Button>
          </Buttons>
        </>
      )
    case 'export':
    case 'migration':
      return (
        <>
          <Heading title={t('migration.progress')}>
            {stage === 'export'
              ? t('migration.export')
              : migrators.find(({ status }) => status === 'running')?.name}
          </Heading>
          <Bar percent={progress.overallProgress} />
          <MigratorProgressList migrators={migrators} />
        </>
      )
    case 'completed':
      return (
        <>
          <Heading title={t('migration.completed.title')}>{summary && <Summary {...summary} />}</Heading>
          {report.length > 0 ? <Report entries={report} /> : <p>{t('migration.completed.all')}</p>}
          <Buttons>
            <Button autoFocus onClick={actions.restart}>
              {t('migration.completed.open')}
            </Button>
          </Buttons>
          <Confetti />
        </>
      )
    case 'error':
      return (
        <>
          <Heading title={t('migration.error.title')}>{t('migration.error.description')}</Heading>
          <Problem>{error}</Problem>
          <MigratorProgressList migrators={migrators} />
          <Buttons>
            <SaveReportButton />
            <SkipButton />
            <Button autoFocus onClick={actions.start}>
              {t('migration.again')}
            </Button>
          </Buttons>
        </>
      )
    case 'version_incompatible':
      return (
        <>
          <Heading title={t('migration.blocked.title')}>
            <span className="whitespace-pre-line">{error}</span>
          </Heading>
          <Folder folder={folder} />
          <Buttons>
            <SaveReportButton />
            <SkipButton />
            {LEGACY_DOWNLOAD_PAGE && (
              <Button onClick={actions.openDownloadPage}>{t('migration.download')}</Button>
            )}
          </Buttons>
        </>
      )
  }
}

function Heading({ title, children }: { title: string; children: ReactNode }) {
  return (
    <header className="flex flex-col gap-1.5">
      <h1 className="text-lg font-semibold">{title}</h1>
      <p className="text-pretty text-muted-foreground">{children}</p>
    </header>
  )
}

function Folder({ folder }: { folder: string }) {
  const { t } = useTranslation()
  return (
    <p className="text-xs">
      <span className="text-muted-foreground">{t('migration.introduction.found')} </span>
      <span className="wrap-anywhere select-text">{folder}</span>
    </p>
  )
}

const Problem = ({ children }: { children: ReactNode }) => (
  <p
    role="alert"
    className="max-h-40 shrink-0 overflow-y-auto rounded-lg bg-destructive/8 px-3 py-2 wrap-anywhere text-destructive select-text"
  >
    {children}
  </p>
)

const Buttons = ({ children }: { children: ReactNode }) => (
  <footer className="mt-auto flex flex-wrap justify-end gap-2">{children}</footer>
)

function Bar({ percent }: { percent: number }) {
  const { t } = useTranslation()
  const value = Math.floor(percent)
  return (
    <div className="flex items-center gap-3">
      <div
        role="progressbar"
        aria-label={t('migration.progress')}
        aria-valuenow={value}
        className="h-1.5 flex-1 overflow-hidden rounded-full bg-secondary"
      >
        <div
          className={cn(
            'h-full rounded-full bg-primary',
            percent === 0 ? 'w-1/3 animate-pulse' : 'transition-[width] duration-200',
          )}
          style={percent === 0 ? undefined : { width: `${percent}%` }}
        />
      </div>
      <span className="w-9 text-right text-muted-foreground tabular-nums">
        {percent > 0 && formatPercent(value / 100)}
      </span>
    </div>
  )
}

function Summary({ itemsProcessed, durationMs }: MigrationSummary) {
  const { t } = useTranslation()
  const seconds = Math.ceil(durationMs / 1000)
  const time =
    seconds < 90
      ? t('migration.took_seconds', { count: seconds })
      : t('migration.took_minutes', { count: Math.round(seconds / 60) })
  return t('migration.completed.summary', { records: formatNumber(itemsProcessed), time })
}

function SkipButton() {
  const { t } = useTranslation()
  const [isAsking, setIsAsking] = useState(false)
  return (
    <>
      <Button variant="ghost" onClick={() => setIsAsking(true)}>
        {t('migration.skip.button')}
      </Button>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        title={t('migration.skip.title')}
        description={t('migration.skip.message')}
        cancelText={t('migration.skip.cancel')}
        confirmText={t('migration.skip.confirm')}
        destructive
        onConfirm={actions.skip}
      />
    </>
  )
}

/** Then shows the report, which is to be sent to somebody. */
function SaveReportButton() {
  const { t } = useTranslation()
  const [isSaved, setIsSaved] = useState(false)
  const [failure, setFailure] = useState('')
  const save = async () => {
    try {
      setFailure('')
      setIsSaved(await actions.saveReport())
    } catch (error) {
      setFailure(t('migration.save_failed', { reason: getErrorMessage(error) }))
    }
  }
  return (
    <>
      {failure && <p className="w-full text-destructive">{failure}</p>}
      <Button variant="ghost" className="mr-auto -ml-3" onClick={isSaved ? actions.showReport : save}>
        {isSaved ? t('migration.show_report') : t('migration.save_report')}
      </Button>
    </>
  )
}
