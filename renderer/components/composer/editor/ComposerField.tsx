import { type ReactNode, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { createPortal } from 'react-dom'

import type { ComposerChip, ComposerEditor } from './ComposerEditor'

/** What a component shows of a field; it is drawn again when the answer is another one. */
export const useComposer = <Value,>(
  editor: ComposerEditor,
  select: (editor: ComposerEditor) => Value,
): Value => useSyncExternalStore(editor.subscribeInput, () => select(editor))

interface ComposerFieldProps {
  editor: ComposerEditor
  className?: string
  /** Draws a token. */
  renderChip: (chip: ComposerChip) => ReactNode
}

/** Shows a field, with its chips as parts of the page. */
export function ComposerField({ editor, className, renderChip }: ComposerFieldProps) {
  const host = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => editor.show(host.current!), [editor])
  const chips = useSyncExternalStore(editor.subscribeChips, () => editor.chips)
  return (
    <div ref={host} className={className}>
      {chips.map((chip) => createPortal(renderChip(chip), chip.element, `${chip.key}`))}
    </div>
  )
}
