import { useEffect, useState } from 'react'

import type { NoteEditor } from '../NoteEditor'
import { type FormattingState, readFormattingState } from './formattingState'

/** Letters don't wait for the buttons. */
const PAUSE_MS = 80

export function useFormattingState(editor: NoteEditor): FormattingState {
  const [state, setState] = useState<FormattingState>({})
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    let last: FormattingState = {}
    const read = () => {
      const next = readFormattingState(editor.tiptap)
      if (Object.keys(next).every((key) => next[key] === last[key])) return
      last = next
      setState(next)
    }
    read()
    const unsubscribe = editor.subscribe(() => {
      clearTimeout(timer)
      timer = setTimeout(read, PAUSE_MS)
    })
    return () => {
      clearTimeout(timer)
      unsubscribe()
    }
  }, [editor])
  return state
}
