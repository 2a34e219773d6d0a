import path from 'node:path'

import { app, type AppWindow } from '@runtime'

import { type MigrationDoubt, MigrationIpcChannels, type MigrationProgress } from '@shared/ipc/migration'

import { application } from '../../../core/application'
import { loggerService } from '../../../core/logger'
import { answerPageOf, createLoneWindow } from '../../windows/loneWindow'

const logger = loggerService.withContext('Migration')

const PAGE = 'renderer/windows/migration/index.html'

interface Callbacks {
  getProgress(): MigrationProgress
  isRunning(): boolean
  start(inSpiteOf?: MigrationDoubt): Promise<void>
  skip(): Promise<void>
  restart(): Promise<unknown>
  saveDiagnostics(): Promise<boolean>
  showDiagnostics(): Promise<void>
  openDownloadPage(): Promise<void>
  end(): void
}

export class MigrationWindow {
  private window: AppWindow | undefined

  constructor(private readonly callbacks: Callbacks) {}

  async open(): Promise<void> {
    const window = createLoneWindow(680, 520)
    this.window = window
    this.serve(window)
    await window.page.loadFile(path.join(application.getPath('app.root'), PAGE))
  }

  send(progress: MigrationProgress): void {
    this.tell(MigrationIpcChannels.Progress, progress)
  }

  private tell(channel: string, ...values: unknown[]): void {
    if (this.window && !this.window.isDestroyed()) this.window.page.send(channel, ...values)
  }

  private serve(window: AppWindow): void {
    const { getProgress, isRunning, start, skip, restart, openDownloadPage, end } = this.callbacks
    const handle = (channel: string, answer: (value?: unknown) => unknown) =>
      answerPageOf(window, channel, answer)
    handle(MigrationIpcChannels.GetProgress, getProgress)
    handle(MigrationIpcChannels.StartMigration, (doubt) => start(doubt as MigrationDoubt | undefined))
    handle(MigrationIpcChannels.SkipMigration, skip)
    handle(MigrationIpcChannels.Restart, restart)
    handle(MigrationIpcChannels.SaveDiagnosticBundle, this.callbacks.saveDiagnostics)
    handle(MigrationIpcChannels.ShowDiagnosticBundleInFolder, this.callbacks.showDiagnostics)
    handle(MigrationIpcChannels.OpenDownloadPage, openDownloadPage)
    handle(MigrationIpcChannels.CloseWindow, end)
    window.on('close', (request) => {
      if (!isRunning()) return
      request.prevent()
      this.tell(MigrationIpcChannels.CloseRequested)
    })
    window.on('closed', end)
    window.page.on('crashed', ({ reason }) => {
      logger.error('The window crashed that takes over old data', { reason })
      end()
    })
    app.on('second-instance', () => !window.isDestroyed() && window.focus())
  }
}
