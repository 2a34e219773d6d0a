import { Extension } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import { TextSelection } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'

/**
 * Who deletes or cuts all the words of a list, or of an item with others below it, goes on in an empty item, as with those of some
 * items. Without one the cursor would stand in the text below, and join what comes to it.
 */
export const LeaveItem = Extension.create({
  name: 'leaveItem',
  dispatchTransaction({ transaction: tr, next }) {
    const { selection } = this.editor.state
    const [step] = tr.steps
    const node = step instanceof ReplaceStep && tr.before.nodeAt(step.from)
    const isWhole =
      node &&
      /(?:List|Item)$/.test(node.type.name) &&
      selection instanceof TextSelection &&
      tr.steps.length === 1 &&
      !isHistoryTransaction(tr) &&
      step.slice.size === 0 &&
      step.from < selection.from &&
      step.to > selection.to
    if (isWhole) {
      tr.insert(step.from, node.type.createAndFill(node.attrs)!)
      tr.setSelection(TextSelection.near(tr.doc.resolve(step.from)))
    }
    next(tr)
  },
})
