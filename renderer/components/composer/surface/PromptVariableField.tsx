import { type KeyboardEvent, useState } from 'react'

import { createTextContent } from '../document/composerDocument'
import { readPromptVariable } from '../document/promptVariables'
import type { ComposerChip, ComposerEditor } from '../editor/ComposerEditor'

const isEnterAlone = ({ key, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean =>
  key === 'Enter' && !(shiftKey || ctrlKey || metaKey || altKey)

interface PromptVariableFieldProps {
  editor: ComposerEditor
  chip: ComposerChip
}

/** A blank in a text. It is a field of its own, because input methods lose what they write on a selected token. */
export function PromptVariableField({ editor, chip }: PromptVariableFieldProps) {
  const { token } = chip
  const { name, value } = readPromptVariable(token)
  const [text, setText] = useState(value)
  const [reported, setReported] = useState(value)
  // Undo has changed it.
  if (value !== reported) {
    setReported(value)
    setText(value)
  }
  return (
    <input
      data-prompt-variable
      data-ui="chat.prompt-variable"
      aria-label={name}
      placeholder={name}
      title={name}
      value={text}
      maxLength={Math.max(0, editor.getRoom() + value.length)}
      className="mx-0.5 field-sizing-content max-w-full min-w-8 rounded-md bg-primary/10 px-1.5 text-primary-text outline-none placeholder:text-primary-text/70 focus:ring-2 focus:ring-primary/40"
      onFocus={({ currentTarget }) => currentTarget.select()}
      onChange={({ target }) => {
        setText(target.value)
        setReported(target.value)
        editor.updateToken(token.id, { label: target.value || token.label, promptText: target.value })
      }}
      onPaste={(event) => {
        // The field has one line: code and whatever else has several takes its place.
        const pasted = event.clipboardData.getData('text/plain').trimEnd()
        if (!/[\r\n]/.test(pasted)) return
        event.preventDefault()
        const { selectionStart, selectionEnd, maxLength } = event.currentTarget
        const lines = text.slice(0, selectionStart ?? 0) + pasted + text.slice(selectionEnd ?? 0)
        editor.replaceChip(chip, createTextContent(lines.slice(0, maxLength)))
      }}
      onKeyDown={(event) => {
        const { key, nativeEvent, currentTarget } = event
        if (nativeEvent.isComposing) return
        const { selectionStart, selectionEnd } = currentTarget
        if (key === 'Escape') editor.leaveChip(chip, 1)
        else if (key === 'ArrowRight' && selectionStart === text.length) editor.leaveChip(chip, 1)
        else if (key === 'ArrowLeft' && selectionEnd === 0) editor.leaveChip(chip, -1)
        else if (key === 'Backspace' && !text) editor.removeChip(chip)
        // Who presses it in a blank that stays empty means to send.
        else if (isEnterAlone(event) && text && editor.focusEmptyVariable()) return event.preventDefault()
        else if (!['Enter', 'Tab'].includes(key) || !editor.pressKey(nativeEvent)) return
        event.preventDefault()
      }}
    />
  )
}
