import type { MiniApp } from '@shared/data/miniApp'
import type { TFunction } from 'i18next'

export const nameOf = ({ name, nameKey }: Pick<MiniApp, 'name' | 'nameKey'>, t: TFunction): string =>
  nameKey ? t(nameKey) : name
