import { useTranslation } from 'react-i18next'

import type { RelocationProgress } from '@shared/ipc/userData'

import { useRelocationProgress } from './useRelocationProgress'
import { Completion, Copying, Failure, Paths, Waiting } from './views'

export function RelocationApp() {
  const { t } = useTranslation()
  const { progress, restart } = useRelocationProgress()
  return (
    <div data-ui="user-data-relocation.relocation-app" className="flex h-dvh flex-col bg-background">
      <header className="window-drag flex h-11 shrink-0 items-center justify-center text-sm font-medium">
        <h1>{t('relocation.title')}</h1>
      </header>
      <main className="mx-auto flex min-h-0 w-full max-w-[420px] flex-1 flex-col window-no-drag pb-6">
        <div className="flex min-h-0 flex-1 flex-col items-center justify-center">
          <Stage progress={progress} restart={restart} />
        </div>
        {progress && (
          <Paths
            fromLabel={t('relocation.from')}
            toLabel={t('relocation.to')}
            from={progress.from}
            to={progress.to}
          />
        )}
      </main>
    </div>
  )
}

function Stage({ progress, restart }: { progress: RelocationProgress | undefined; restart: () => void }) {
  const { t } = useTranslation()
  switch (progress?.stage) {
    case 'copying':
      return (
        <Copying label={t('relocation.copying')} copied={progress.bytesCopied} total={progress.bytesTotal} />
      )
    case 'committing':
      return <Waiting label={t('relocation.committing')} />
    case 'completed':
      return (
        <Completion
          title={t('relocation.completed.title')}
          description={t('relocation.completed.description')}
          buttonLabel={t('relocation.restart_success')}
          onRestart={restart}
        />
      )
    case 'failed':
      return (
        <Failure
          title={t('relocation.failed.title')}
          description={t('relocation.failed.description')}
          buttonLabel={t('relocation.restart_failure')}
          error={progress.error}
          onRestart={restart}
        />
      )
    default:
      return <Waiting label={t('relocation.preparing')} />
  }
}
