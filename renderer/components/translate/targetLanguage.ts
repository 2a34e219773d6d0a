interface WithCode {
  langCode: string
}

type TargetLanguageResult<Language> =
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
  // A text tells "Portuguese", not of which country, so the country counts only where both are of one language.
  const isRelated = ({ langCode }: WithCode) => baseOf(langCode) === baseOf(source.langCode)
  const [first, second] = pair
  for (const matches of [isSource, isRelated]) {
    if (matches(first)) return { success: true, language: second }
    if (matches(second)) return { success: true, language: first }
  }
  return { success: false, errorType: 'not_in_pair' }
}

const baseOf = (langCode: string) => langCode.split('-')[0]
