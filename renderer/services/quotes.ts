import { IpcChannel } from '@shared/ipc/IpcChannel'

type Insert = (text: string) => void

/** The composer that is shown; a hidden page has taken its own back. */
let composer: Insert | undefined
let waiting: string | undefined

/** Takes in what is quoted here or in another program; `onNobody` finds a composer when none is shown. */
export function receiveQuotes(onNobody: () => void): () => void {
  return window.runtime.ipc.on(IpcChannel.App_QuoteToMain, (_event: object, text: string) => {
    if (!text) return
    if (composer) return composer(text)
    waiting = text
    onNobody()
  })
}

/** Gives a composer the quotes from now on, and one that found nobody. */
export function takeQuotes(insert: Insert): () => void {
  composer = insert
  if (waiting) insert(waiting)
  waiting = undefined
  return () => {
    if (composer === insert) composer = undefined
  }
}
