/** The kinds of things that tools work on; each has a text "message.tools.activity.<target>". */
export type ActivityTarget =
  | 'archive'
  | 'calendar'
  | 'chatChannel'
  | 'codeFiles'
  | 'configFiles'
  | 'data'
  | 'documentFiles'
  | 'email'
  | 'file'
  | 'imageFiles'
  | 'ownSettings'
  | 'relatedContent'
  | 'taskList'
  | 'translationFiles'
  | 'webPage'
  | 'webSearch'

/** The first that fits. */
const FILE_GROUPS: readonly [RegExp, ActivityTarget][] = [
  [/readme|package\.json|go\.mod|cargo\.toml|tsconfig|\.config\./, 'configFiles'],
  [/\.md|markdown|md files/, 'documentFiles'],
  [/\.(?:png|jpe?g|gif|webp|svg|ico)\b/, 'imageFiles'],
  [/locales|i18n/, 'translationFiles'],
  [/\.(?:tsx?|jsx?|json|css|go|rs|py|java|kt|swift|cpp|c|h)\b/, 'codeFiles'],
]

/** What kind of files a path, a pattern or a command is about. */
export function getReadableFileGroup(text = ''): ActivityTarget | undefined {
  const lower = text.toLowerCase()
  return FILE_GROUPS.find(([pattern]) => pattern.test(lower))?.[1]
}

const MAX_PHRASE = 48

/** What was searched for, in words: a kind of files, or the phrase itself when it is one. */
export function getReadableSearchTarget(value: string): { target: ActivityTarget } | { phrase: string } {
  const phrase = value.trim()
  const group = getReadableFileGroup(phrase)
  if (group) return { target: group }
  const isPhrase = phrase && phrase.length <= MAX_PHRASE && !/[\\*?[\](){}|^$+]/.test(phrase)
  return isPhrase ? { phrase } : { target: 'relatedContent' }
}

export function getDownloadedTarget(command: string): ActivityTarget {
  const address = /https?:\/\/[^\s"')]+/i.exec(command)?.[0]
  const name =
    URL.parse(address ?? '')
      ?.pathname.split('/')
      .findLast(Boolean) ?? ''
  return /\.(?:zip|tar|tgz|gz|bz2|xz|7z|rar)$/i.test(name)
    ? 'archive'
    : (getReadableFileGroup(name) ?? 'file')
}
