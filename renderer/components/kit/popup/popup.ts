import type { ComponentType } from 'react'
import { getI18n } from 'react-i18next'

import { type ConfirmProps, type PopupComponentProps, popupService } from './PopupService'

/** Opens a question or a message. Resolves to true for OK, and to false for every other way to close it. */
export const popup = {
  confirm: (props: ConfirmProps) => popupService.showConfirm('confirm', props),
  /** Like `confirm`, with a red "Delete" button. */
  confirmDeletion: (props: ConfirmProps) =>
    popup.confirm({ okText: getI18n().t('common.delete'), okButtonProps: { danger: true }, ...props }),
  info: (props: ConfirmProps) => popupService.showConfirm('info', props),
  warning: (props: ConfirmProps) => popupService.showConfirm('warning', props),
  error: (props: ConfirmProps) => popupService.showConfirm('error', props),
}

type OwnProps<Props> = Omit<Props, keyof PopupComponentProps<unknown>>
type ShowArguments<Props> = object extends Props ? [props?: Props] : [props: Props]

export interface Popup<Props, Result> {
  /** Opens the dialog and resolves to its result; while it is open, every call gets the same promise. */
  show: (...args: ShowArguments<Props>) => Promise<Result>
  hide: () => void
}

/**
 * Turns a dialog component into one that any code can open and await. The component gets `open` and `resolve` besides
 * its own props, and closes by calling `resolve`.
 */
export function createPopup<Result, Props extends PopupComponentProps<Result>>(
  Component: ComponentType<Props & PopupComponentProps<Result>>,
  options: { dismissResult: Result },
): Popup<OwnProps<Props>, Result>
export function createPopup<Result, Props extends PopupComponentProps<Result>>(
  Component: ComponentType<Props & PopupComponentProps<Result>>,
): Popup<OwnProps<Props>, Result | undefined>
export function createPopup<Result, Props extends PopupComponentProps<Result>>(
  Component: ComponentType<Props & PopupComponentProps<Result>>,
  { dismissResult }: { dismissResult?: Result } = {},
): Popup<OwnProps<Props>, Result | undefined> {
  let current: { instanceId: string; answer: Promise<Result | undefined> } | null = null

  const show = (props?: OwnProps<Props>): Promise<Result | undefined> => {
    if (current) return current.answer
    const instanceId = popupService.generateInstanceId()
    const answer = popupService.showComponent(
      Component as unknown as ComponentType<OwnProps<Props> & PopupComponentProps<Result>>,
      props ?? ({} as OwnProps<Props>),
      instanceId,
      dismissResult,
    )
    const shown = { instanceId, answer }
    current = shown
    void answer.then(() => {
      if (current === shown) current = null
    })
    return answer
  }

  return {
    show: (...args) => show(args[0]),
    hide: () => {
      if (current) popupService.settle(current.instanceId, dismissResult)
    },
  }
}
