import { useEffect, useState } from 'react'

import type { NoteEditor } from '../NoteEditor'
import { type FormattingState, readFormattingState } from './formattingState'

/** Letters don't wait for the buttons. */
const PAUSE_MS = 50

export function useFormattingState(editor: NoteEditor): FormattingState {
  const [state, setState] = useState<FormattingState>({})
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const read = () => {
      timer = undefined
      const next = readFormattingState(editor.tiptap)
      setState((last) => (Object.keys(next).every((key) => next[key] === last[key]) ? last : next))
    }
    read()
    const unsubscribe = editor.subscribe(() => (timer ??= setTimeout(read, PAUSE_MS)))
    return () => {
      clearTimeout(timer)
      unsubscribe()
    }
  }, [editor])
  return state
}
