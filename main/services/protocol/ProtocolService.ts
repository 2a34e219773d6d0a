import { app } from '@runtime'

import { VORELITH_PROTOCOL } from '@shared/ipc/protocol'

import { application } from '../../core/application'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { WindowType } from '../windows/windowTypes'
import { registerWithDesktop } from './registerWithDesktop'

const logger = loggerService.withContext('ProtocolService')

/**
 * What a link does. It comes from any page or program: take only known values, never a path, command or switch, and
 * let the person decide about whatever adds or changes something.
 */
export type LinkAction = (link: URL) => void | Promise<void>

let actions: Readonly<Record<string, LinkAction>> = {}

/** Hands in what links do, by their host; `main/linkActions.ts` lists it. */
export function actOnLinks(next: Readonly<Record<string, LinkAction>>): void {
  actions = next
}

/** Takes the links of our own scheme and the further starts of the program that bring them. */
@Injectable('ProtocolService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['WindowManager', 'MainWindowService', 'IpcApiService'])
export class ProtocolService extends BaseService {
  private readonly windows = application.get('WindowManager')
  private readonly mainWindow = application.get('MainWindowService')
  private pendingProtocolUrls: string[] = []
  private areServicesReady = false

  protected override onInit(): void {
    registerWithDesktop().catch((error: unknown) => logger.warn('The desktop does not know our links', error))
    this.registerDisposable(this.windows.onPageReady(() => this.flush()))
    this.registerDisposable(
      app.on('second-instance', ({ argv }) => {
        if (!this.handleArgvForUrl(argv)) this.mainWindow.showMainWindow()
      }),
    )
    this.handleArgvForUrl(process.argv)
    // A program that starts itself anew takes its arguments along.
    process.argv = process.argv.filter((argument) => !isLink(argument))
  }

  protected override onAllReady(): void {
    this.areServicesReady = true
    this.flush()
  }

  /** Whether there was a link among the arguments. */
  handleArgvForUrl(argv: readonly string[]): boolean {
    const url = argv.find(isLink)
    if (url) this.handleProtocolUrl(url)
    return url !== undefined
  }

  handleProtocolUrl(url: string): void {
    this.pendingProtocolUrls.push(url)
    this.flush()
  }

  /** Links wait until all services can act on them and the main window's page listens. */
  private flush(): void {
    if (!this.areServicesReady || this.pendingProtocolUrls.length === 0) return
    const [window] = this.windows.getWindowsByType(WindowType.Main)
    if (!window) return this.mainWindow.openMainWindow()
    if (!this.windows.hasAskedForInitData(this.windows.getWindowId(window)!)) return
    for (const url of this.pendingProtocolUrls.splice(0)) void this.dispatch(url)
  }

  /** Links carry keys and sign-in codes: the log gets no more of them than `describeLink` tells. */
  private async dispatch(text: string): Promise<void> {
    const link = URL.parse(text)
    if (!link) return logger.warn('Failed to handle protocol URL: it is none')
    const host = link.host.toLowerCase()
    const action = Object.hasOwn(actions, host) ? actions[host] : undefined
    try {
      if (action) await action(link)
      else {
        const params = Object.fromEntries(link.searchParams)
        application.get('IpcApiService').broadcast('navigation.protocol_data', { url: text, params })
      }
    } catch (error) {
      logger.error(`Failed to handle protocol URL ${describeLink(link)}`, error)
    }
  }
}

const isLink = (argument: string) => argument.startsWith(`${VORELITH_PROTOCOL}://`)

/** Where a link leads and which fields it has, without their values. */
function describeLink({ host, pathname, searchParams }: URL): string {
  const fields = [...new Set(searchParams.keys())].join(', ')
  return `${host}${pathname}${fields && ` (with ${fields})`}`
}
