import type { Editor } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'

/** A place in the text that stays the same one while the user writes on. */
interface FollowedPosition {
  position: number
  stop: () => void
}

export function followPosition(editor: Editor, position: number): FollowedPosition {
  const follow = ({ transaction }: { transaction: Transaction }) => {
    followed.position = transaction.mapping.map(followed.position, -1)
  }
  const followed = { position, stop: () => void editor.off('transaction', follow) }
  editor.on('transaction', follow)
  return followed
}
