interface WithCode {
  langCode: string
}

export type TargetLanguageResult<Language> =
  | { success: true; language: Language }
  | { success: false; errorType: 'not_in_pair' | 'same_language' }

/** Into which language a text goes. A pair works both ways. */
export function determineTargetLanguage<Language extends WithCode>(
  source: WithCode,
  target: Language,
  usesPair: boolean,
  pair: readonly [Language, Language],
): TargetLanguageResult<Language> {
  const isSource = ({ langCode }: WithCode) => langCode === source.langCode
  if (!usesPair) {
    return isSource(target)
      ? { success: false, errorType: 'same_language' }
      : { success: true, language: target }
  }
  const [first, second] = pair
  if (isSource(first)) return { success: true, language: second }
  if (isSource(second)) return { success: true, language: first }
  return { success: false, errorType: 'not_in_pair' }
}
