import i18n from '@renderer/i18n'

import { popup } from './popup'

let isAsking = false

/** Asks whether unsaved input may be discarded. Resolves to false at once if the question is already open. */
export async function askToDrop(): Promise<boolean> {
  if (isAsking) return false
  isAsking = true
  try {
    return await popup.confirm({
      title: i18n.t('common.unsaved.title'),
      okText: i18n.t('common.unsaved.drop'),
      cancelText: i18n.t('common.unsaved.keep'),
      okButtonProps: { danger: true },
    })
  } finally {
    isAsking = false
  }
}
