import type { Editor } from '@tiptap/core'

import { tellFailure } from '@renderer/services/tellFailure'

import { goOnBehind } from '../blocks/goOnBehind'
import { leaveSelection } from '../blocks/leaveSelection'
import { findBefore } from '../formulas/requests'
import { followPosition } from '../followPosition'
import { storeImage } from './storeImage'

export interface ImageUploaderRequest {
  /** An empty address is the same as none. */
  onImageSelect: (url: string, alt?: string) => void
  onCancel: () => void
}

export function insertImage(editor: Editor): void {
  editor.chain().focus().command(leaveSelection).insertContent({ type: 'imagePlaceholder' }).run()
  const placeholder = findBefore(editor, 'imagePlaceholder')
  if (placeholder !== undefined) fillImagePlaceholder(editor, placeholder)
}

/** The picture takes the place of the placeholder, which goes when there is none. */
export function fillImagePlaceholder(editor: Editor, position: number): void {
  const place = followPosition(editor, position)
  const replace = (src?: string, alt?: string) => {
    const { state, view, schema } = editor
    const { tr } = state
    place.stop()
    if (state.doc.nodeAt(place.position)?.type.name !== 'imagePlaceholder') return
    const image = src && schema.nodes.paragraph!.create(null, schema.nodes.image!.create({ src, alt }))
    const end = place.position + 1
    if (image) {
      tr.replaceWith(place.position, end, image)
      goOnBehind(tr, place.position + image.nodeSize, true)
    } else tr.delete(place.position, end)
    view.dispatch(tr)
    view.focus()
  }
  const detail: ImageUploaderRequest = {
    onImageSelect: (url, alt) => replace(url.trim(), alt),
    onCancel: () => replace(),
  }
  window.dispatchEvent(new CustomEvent('openImageUploader', { detail }))
}

/** Where the cursor stands when the picture is kept. */
export async function pasteImage(editor: Editor, file: File, name?: string): Promise<void> {
  try {
    const image = await storeImage(file, name)
    if (editor.isDestroyed) return
    const { $from } = editor.state.selection
    const hasOwnLine = $from.depth === 1 && $from.parent.isTextblock && $from.parent.childCount === 0
    editor
      .chain()
      .focus()
      .setImage(image)
      // Beside it, the next words would stand at half its height.
      .command(({ tr }) => !hasOwnLine || !!goOnBehind(tr, tr.selection.$from.after(1), true))
      .run()
  } catch (error) {
    tellFailure(error, 'richEditor.image.failed', 'Failed to handle image paste:')
  }
}
