import i18n from '@renderer/i18n'

import { popup } from './popup'

let isAsking = false

/** Asks whether what was typed may go. One question at a time: whoever comes while it stands there hears no. */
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
