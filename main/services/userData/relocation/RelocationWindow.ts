import path from 'node:path'

import { app, type AppWindow } from '@runtime'

import { type RelocationProgress, UserDataRelocationIpcChannels } from '@shared/ipc/userData'

import { application } from '../../../core/application'
import { loggerService } from '../../../core/logger'
import { answerPageOf, createLoneWindow } from '../../windows/loneWindow'

const logger = loggerService.withContext('UserDataRelocation')

const PAGE = 'renderer/windows/relocation/index.html'

interface RelocationWindowCallbacks {
  getProgress(): RelocationProgress | undefined
  restart(): void
  /** The user has closed the window. */
  onClosed(): void
}

/** Shows how far the data have moved. */
export class RelocationWindow {
  private window: AppWindow | undefined
  private hasFailed = false

  constructor(private readonly callbacks: RelocationWindowCallbacks) {}

  /** Resolves when the page is there, or will never be. */
  async open(): Promise<void> {
    try {
      const window = createLoneWindow(560, 400)
      this.window = window
      this.serve(window)
      await window.page.loadFile(path.join(application.getPath('app.root'), PAGE))
    } catch (error) {
      this.hasFailed = true
      logger.error('The relocation window cannot be shown', error)
    }
  }

  send(progress: RelocationProgress): void {
    if (this.isUsable) this.window?.page.send(UserDataRelocationIpcChannels.Progress, progress)
  }

  /** False when nobody could press its button. */
  get isUsable(): boolean {
    return !this.hasFailed && this.window !== undefined && !this.window.isDestroyed()
  }

  private serve(window: AppWindow): void {
    const { getProgress, restart, onClosed } = this.callbacks
    answerPageOf(window, UserDataRelocationIpcChannels.GetProgress, getProgress)
    answerPageOf(window, UserDataRelocationIpcChannels.Restart, restart)
    window.on('closed', onClosed)
    window.page.on('crashed', ({ reason }) => {
      this.hasFailed = true
      logger.error('The relocation window crashed', { reason })
    })
    app.on('second-instance', () => this.isUsable && window.focus())
  }
}
