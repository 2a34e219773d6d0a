import { nameOfPath } from '@shared/utils/nameOfPath'

import { formatList } from '@renderer/i18n/formats'

const MOST = 5

/** The files that a notice is about, by their names; of many the first ones. */
export function listNames(paths: readonly string[]): string {
  const names = paths.map(nameOfPath)
  return formatList(names.length > MOST ? [...names.slice(0, MOST), '…'] : names)
}
