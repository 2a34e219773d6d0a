import { useState } from 'react'

import { cn } from '@renderer/components/kit'

/** The first lines of a passage; a press shows all of it. */
export function Passage({ text, className }: { text: string; className: string }) {
  const [isOpen, setIsOpen] = useState(false)
  const toggle = () => {
    if (getSelection()?.isCollapsed !== false) setIsOpen(!isOpen)
  }
  return (
    <button type="button" aria-expanded={isOpen} className="w-full text-left select-text" onClick={toggle}>
      <span dir="auto" className={cn('wrap-anywhere', isOpen ? 'whitespace-pre-wrap' : className)}>
        {text}
      </span>
    </button>
  )
}
