import { useEffect, useState } from 'react'

import { loggerService } from '@renderer/services/LoggerService'
import { type MigrationDoubt, MigrationIpcChannels, type MigrationProgress } from '@shared/ipc/migration'

const logger = loggerService.withContext('MigrationWindow')

interface Migration {
  /** Nothing until the main process has said so. */
  progress: MigrationProgress | undefined
  /** Somebody closes the window while data are being taken over. */
  isClosing: boolean
  stay(): void
}

export function useMigration(): Migration {
  const [progress, setProgress] = useState<MigrationProgress>()
  const [isClosing, setIsClosing] = useState(false)

  useEffect(() => {
    const { ipc } = window.runtime
    let hasHeard = false
    const stops = [
      ipc.on(MigrationIpcChannels.Progress, (_event, news: MigrationProgress) => {
        hasHeard = true
        setProgress(news)
      }),
      ipc.on(MigrationIpcChannels.CloseRequested, () => setIsClosing(true)),
    ]
    ipc.invoke<MigrationProgress>(MigrationIpcChannels.GetProgress).then(
      // An answer that comes after a message is older than it.
      (first) => !hasHeard && setProgress(first),
      (error: unknown) => logger.error('Failed to get initial migration progress', error),
    )
    return () => stops.forEach((stop) => stop())
  }, [])

  return { progress, isClosing, stay: () => setIsClosing(false) }
}

const ask =
  <T = void>(channel: string) =>
  (): Promise<T> =>
    window.runtime.ipc.invoke<T>(channel)

/** Those that start the program anew or end it never answer. */
export const actions = {
  start: ask(MigrationIpcChannels.StartMigration),
  startInSpiteOf: (doubt: MigrationDoubt) =>
    window.runtime.ipc.invoke<void>(MigrationIpcChannels.StartMigration, doubt),
  skip: ask(MigrationIpcChannels.SkipMigration),
  restart: ask(MigrationIpcChannels.Restart),
  /** False when the person would rather not. */
  saveReport: ask<boolean>(MigrationIpcChannels.SaveDiagnosticBundle),
  showReport: ask(MigrationIpcChannels.ShowDiagnosticBundleInFolder),
  openDownloadPage: ask(MigrationIpcChannels.OpenDownloadPage),
  quit: ask(MigrationIpcChannels.CloseWindow),
}
