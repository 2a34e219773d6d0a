import { useEffect, useState } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('Pinyin')

/** Chinese as it is typed, without blanks; every other letter as it is. */
type ToPinyin = (text: string) => string

const CHINESE = /[\u4E00-\u9FA5]/

let loading: Promise<ToPinyin> | undefined
const load = (): Promise<ToPinyin> =>
  (loading ??= import('pinyin-pro').then(({ pinyin }) => {
    const known = new Map<string, string>()
    return (text) => {
      if (!CHINESE.test(text)) return ''
      let letters = known.get(text)
      if (letters === undefined) {
        letters = pinyin(text, { toneType: 'none', type: 'array', v: true }).join('').toLowerCase()
        known.set(text, letters)
      }
      return letters
    }
  }))

/** Its dictionary is large, so it comes with the first search that may need it. */
export function usePinyin(search: string): ToPinyin | undefined {
  const [toPinyin, setToPinyin] = useState<{ convert: ToPinyin }>()
  const isWanted = /^[a-z]/i.test(search)
  useEffect(() => {
    if (!isWanted) return
    load().then(
      (convert) => setToPinyin({ convert }),
      (error: unknown) => logger.warn('Chinese names are found by their characters alone', error as Error),
    )
  }, [isWanted])
  return toPinyin?.convert
}
