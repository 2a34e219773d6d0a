import { useEffect, useEffectEvent, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { useTemporaryValue } from '../kit'
import { stripCitationMarkers } from './citations/markers'
import { markdownToPlainDocument } from './markdown/source/markdownToPlainText'

/** Left there, it would be said again whenever a dialog closes. */
const KEPT_MS = 1000
/** Screen readers miss what makes way for the next at once, as the first of two answers. */
const TAKEN_IN_MS = 500

interface ReadOutProps {
  /** The ids of what is on its way, with blanks between them. */
  coming: string
  getMarkdown: (id: string) => string
  /** Of what is said, where it is known: screen readers choose their voice by it. */
  lang?: string
}

/**
 * Has screen readers say each answer once, when it is complete. Where it grows on the page must not be live, as a log is, or
 * it would begin anew with every word.
 */
export function ReadOut({ coming, getMarkdown, lang }: ReadOutProps) {
  const [text, say] = useTemporaryValue('', KEPT_MS)
  const { t } = useTranslation()
  const known = useRef('')
  const freeAt = useRef(0)
  const sayAll = (markdown: string[]) => {
    const texts = markdown.map((each) =>
      // Else 'within 30 14 days' is heard where 30 gives way to 14.
      markdownToPlainDocument(stripCitationMarkers(each), (deleted) =>
        t('message.struck_out', { text: deleted }),
      ),
    )
    // Orca stays silent about what is the same to the letter as the paragraph that came last, hence the blank.
    if (texts.some(Boolean)) say(`${texts.join('\n\n')} `)
  }
  const sayWhatIsComplete = useEffectEvent(() => {
    const ids = coming.split(' ')
    const complete = known.current.split(' ').filter((id) => id && !ids.includes(id))
    known.current = coming
    // Whoever looks at the page sees its last words first: a long text takes a while to read.
    if (complete.length > 0) {
      const texts = complete.map(getMarkdown)
      const now = performance.now()
      const start = Math.max(now, freeAt.current)
      freeAt.current = start + TAKEN_IN_MS
      setTimeout(() => sayAll(texts), start - now)
    }
  })
  useEffect(() => sayWhatIsComplete(), [coming])
  return (
    // Without a role: Orca would name an empty one on the way through the page.
    <p aria-live="polite" aria-atomic lang={lang} className="sr-only whitespace-pre">
      {text}
    </p>
  )
}
