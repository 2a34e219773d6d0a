import { Extension } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import type { Transaction } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'

const SENTENCE_END = /[.!?…]["'”“’»«)\]]*\s$|[。！？]$/

/**
 * Makes undo work by sentences and lines. Tiptap alone would undo everything typed without a pause, even a whole
 * letter.
 */
export const UndoSteps = Extension.create({
  name: 'undoSteps',
  dispatchTransaction: ({ transaction, next }) =>
    next(beginsAnew(transaction) ? closeHistory(transaction) : transaction),
})

function beginsAnew({ steps: [step], before }: Transaction): boolean {
  if (!(step instanceof ReplaceStep) || step.from !== step.to) return false
  if (step.slice.openStart > 0) return true // Enter
  const { parent, parentOffset } = before.resolve(step.from)
  return SENTENCE_END.test(parent.textBetween(Math.max(0, parentOffset - 4), parentOffset, '', '\ufffc'))
}
