import { remarkPlainDollars } from '@shared/markdown/remarkPlainDollars'
import remarkMath from 'remark-math'
import type { PluggableList } from 'unified'

import { remarkCjk } from './remarkCjk'
import { remarkFormulas } from './remarkFormulas'

/** Formulas; without `singleDollarMath` only those in two dollars. */
const mathPlugins = (singleDollarMath = true): PluggableList => [
  remarkMath,
  [remarkPlainDollars, { singleDollarMath }],
  remarkFormulas,
]

const cjkPlugins: PluggableList = [remarkCjk]

/** What the texts of a conversation may hold. */
export const withChatPlugins = ({ singleDollarMath }: { singleDollarMath: boolean }): PluggableList => [
  ...cjkPlugins,
  ...mathPlugins(singleDollarMath),
]
