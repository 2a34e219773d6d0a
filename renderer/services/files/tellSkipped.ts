import i18n from '@renderer/i18n'
import { labelled } from '@renderer/i18n/formats'

import { showNotice } from '../notices'
import { listNames } from './listNames'

/** Says once which files are of no use where they were chosen, dropped or pasted. */
export function tellSkipped(names: readonly string[]): void {
  if (names.length === 0) return
  const title = i18n.t('chat.input.file_not_supported_count', { count: names.length })
  showNotice('info', labelled(title, listNames(names)))
}
