import { isAppLanguage, matchRegion } from '@shared/data/preference/languages'

let dateLocale = 'en'

/** For `Intl` and `toLocaleString`. A component that uses it calls `useTranslation`, too, to be drawn again in another language. */
export const getDateLocale = (): string => dateLocale

/** Dates are written in the language of the texts around them: a language without texts gets English dates. */
export function setDateLocale(language: string): void {
  dateLocale = isAppLanguage(language) ? matchRegion(language, navigator.language) : 'en'
}
