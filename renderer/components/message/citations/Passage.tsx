import { useMemo, useState } from 'react'

import { cn } from '@renderer/components/kit'

import { findBestSentence, findReadingStart } from '../find/bestSentence'

interface PassageTextProps {
  text: string
  /** What was asked, or what is said with it: the sentence that fits best is marked. */
  wanted?: string
  /** From its beginning, and not from shortly before that sentence. */
  isWhole?: boolean
  /** How many letters may stand before that sentence: where few lines are seen, it would be below them. */
  mostBefore?: number
}

export function PassageText({ text, wanted = '', isWhole = false, mostBefore = 160 }: PassageTextProps) {
  const best = useMemo(() => findBestSentence(text, wanted), [text, wanted])
  if (!best) return text
  const from = isWhole ? 0 : findReadingStart(text, best, mostBefore)
  return (
    <>
      {from > 0 && '… '}
      {text.slice(from, best.start)}
      <mark className="rounded-xs bg-warning/30 text-inherit">{text.slice(best.start, best.end)}</mark>
      {text.slice(best.end)}
    </>
  )
}

/** The lines of a passage that matter; a press shows all of them. */
export function Passage({ className, ...passage }: PassageTextProps & { className: string }) {
  const [isOpen, setIsOpen] = useState(false)
  const toggle = () => {
    if (getSelection()?.isCollapsed !== false) setIsOpen(!isOpen)
  }
  return (
    <button type="button" aria-expanded={isOpen} className="w-full text-left select-text" onClick={toggle}>
      <span dir="auto" className={cn('wrap-anywhere', isOpen ? 'whitespace-pre-wrap' : className)}>
        <PassageText {...passage} isWhole={isOpen || passage.isWhole} />
      </span>
    </button>
  )
}
