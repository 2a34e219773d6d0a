import { Emitter } from './emitter'
import { getLocale, getPath, relaunch, requestSingleInstanceLock, setPath } from './instance/index'
import type { AppEvents, RuntimeApp, RuntimeOptions } from './types'

class App implements RuntimeApp {
  private events = new Emitter<AppEvents>()
  private options: RuntimeOptions | null = null
  private ready = Promise.withResolvers<void>()
  isReady = false

  get name(): string {
    return this.options?.name ?? 'app'
  }

  get version(): string {
    return this.options?.version ?? '0.0.0'
  }

  get isPackaged(): boolean {
    return this.options?.isPackaged ?? false
  }

  async start(options: RuntimeOptions): Promise<void> {
    this.options = options
    this.isReady = true
    this.ready.resolve()
  }

  whenReady = (): Promise<void> => this.ready.promise

  on: RuntimeApp['on'] = (event, listener) => this.events.on(event, listener)

  getPath: RuntimeApp['getPath'] = (name) => getPath(name, this.name)
  setPath = setPath
  getLocale = getLocale

  appendSwitch(): void {}
  disableHardwareAcceleration(): void {}

  requestSingleInstanceLock(userData: string): Promise<boolean> {
    return requestSingleInstanceLock(userData, (start) => this.events.emit('second-instance', start))
  }

  quit(): void {
    this.exit(0)
  }

  exit(code: number): never {
    process.exit(code)
  }

  relaunch = relaunch
}

export const app: RuntimeApp = new App()
