import { isAppLanguage } from '@shared/data/preference/languages'

let dateLocale = 'en'

/** For `Intl` and `toLocaleString` outside of components, which take theirs from `useTranslation`. */
export const getDateLocale = (): string => dateLocale

/** Dates are written in the language of the texts around them: a language without texts gets English dates. */
export function setDateLocale(language: string): void {
  dateLocale = isAppLanguage(language) ? language : 'en'
}
