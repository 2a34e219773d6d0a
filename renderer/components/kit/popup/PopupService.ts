import type { ComponentType, CSSProperties, ReactElement, ReactNode } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

import { layerAboveDialogs } from '../layers'

const logger = loggerService.withContext('PopupService')

/** How long a settled popup stays for its closing animation. */
export const POPUP_EXIT_MS = 200

export type ConfirmType = 'confirm' | 'info' | 'warning' | 'error'

interface PopupButtonProps {
  disabled?: boolean
  className?: string
  /** `display: 'none'` leaves the button out. */
  style?: CSSProperties
}

export interface ConfirmProps {
  title?: ReactNode
  content?: ReactNode
  /** null shows none; absent shows the type's own. */
  icon?: ReactElement | null
  okText?: ReactNode
  cancelText?: ReactNode
  okButtonProps?: PopupButtonProps & { danger?: boolean }
  cancelButtonProps?: PopupButtonProps
  /** A hook that disables the OK button while it returns true, as long as the content still asks for something. */
  useIsWaiting?: () => boolean
  okCancel?: boolean
  /** Nobody asked for the popup, so an Enter that was meant for something else must not confirm it. */
  isUnasked?: boolean
  closable?: boolean
  /** false keeps the popup open when the user clicks outside of it. */
  maskClosable?: boolean
  width?: number | string
  style?: CSSProperties
  className?: string
  /** Popups are always centred; callers may say so. */
  centered?: boolean
}

/** Props that a popup's component gets besides its own. */
export interface PopupComponentProps<Result> {
  open: boolean
  /** Closes the popup and resolves the promise of the code that opened it. */
  resolve: (result?: Result) => void
}

interface Entry {
  instanceId: string
  open: boolean
  /** z-index of the popup: one opened from the global search must lie above it, though it is rendered elsewhere. */
  level: number
  resolve: (result: unknown) => void
}

export interface ConfirmEntry extends Entry {
  kind: 'confirm'
  confirmType: ConfirmType
  props: ConfirmProps
}

interface ComponentEntry extends Entry {
  kind: 'component'
  Component: ComponentType<Record<string, unknown> & PopupComponentProps<unknown>>
  props: Record<string, unknown>
}

type PopupEntry = ConfirmEntry | ComponentEntry

/** The open popups of a window, in the order of their opening. */
export class PopupService {
  private entries: readonly PopupEntry[] = []
  private listeners = new Set<() => void>()
  private idsMade = 0

  generateInstanceId = (): string => `popup-${++this.idsMade}`

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    if (this.listeners.size > 1) {
      logger.error('multiple PopupHost mounted in one window; every popup will render once per host')
    }
    return () => void this.listeners.delete(listener)
  }

  getSnapshot = (): readonly PopupEntry[] => this.entries

  /** Resolves a popup with a result and closes it; a second call has no effect. */
  settle = (instanceId: string, result: unknown): void => {
    const entry = this.entries.find((candidate) => candidate.instanceId === instanceId)
    if (!entry?.open) return
    entry.resolve(result)
    this.update(this.entries.map((other) => (other === entry ? { ...entry, open: false } : other)))
    setTimeout(this.remove, POPUP_EXIT_MS, instanceId)
  }

  showComponent<Props extends object, Result>(
    Component: ComponentType<Props & PopupComponentProps<Result>>,
    props: Props,
    instanceId: string,
    dismissResult?: Result,
  ): Promise<Result | undefined> {
    if (this.listeners.size === 0) {
      logger.warn('createPopup show() with no PopupHost mounted; resolving dismissResult', { instanceId })
      return Promise.resolve(dismissResult)
    }
    return this.open<Result | undefined>(instanceId, (entry) => ({
      ...entry,
      kind: 'component',
      // The cast is safe, because `PopupHost` renders each component with the props stored beside it.
      Component: Component as unknown as ComponentEntry['Component'],
      props: props as Record<string, unknown>,
    }))
  }

  showConfirm(confirmType: ConfirmType, props: ConfirmProps): Promise<boolean> {
    if (this.listeners.size === 0) {
      logger.warn('confirm popup with no PopupHost mounted; resolving false', { confirmType })
      return Promise.resolve(false)
    }
    return this.open<boolean>(this.generateInstanceId(), (entry) => ({
      ...entry,
      kind: 'confirm',
      confirmType,
      props,
    }))
  }

  private open<Result>(instanceId: string, complete: (entry: Entry) => PopupEntry): Promise<Result> {
    return new Promise<Result>((resolve) => {
      const entry: Entry = {
        instanceId,
        open: true,
        level: layerAboveDialogs(0),
        resolve: (result) => resolve(result as Result),
      }
      this.update([...this.entries, complete(entry)])
    })
  }

  private remove = (instanceId: string): void => {
    this.update(this.entries.filter((entry) => entry.instanceId !== instanceId))
  }

  private update(entries: readonly PopupEntry[]): void {
    this.entries = entries
    this.listeners.forEach((listener) => listener())
  }
}

export const popupService = new PopupService()
