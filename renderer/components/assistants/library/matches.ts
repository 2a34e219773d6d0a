import { foldText } from '@shared/utils/foldText'

/** Whether one of the texts holds what is searched for, in any letter case, with or without accents. */
export function matches(search: string, ...texts: (string | null | undefined)[]): boolean {
  const wanted = foldText(search.trim())
  return !wanted || texts.some((text) => foldText(text ?? '').includes(wanted))
}
