import type { NodeViewRenderer } from '@tiptap/core'

import { dirnameSimple, toFileUrl } from '@shared/data/file'

import { toLoadableAddress } from '@renderer/services/fileAddress'

import { EnhancedImage } from '../nodes/EnhancedImage'
import { drawRemoteImage, type RemoteImages } from './remoteImages'

/** The name of a managed file: its id and its extension. */
const MANAGED = /([\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12})(?:\.\w+)?$/i

/** From a picture to the beginning of the next line. */
const BEHIND = 3

interface NoteImageOptions {
  /** Where the note lies, for pictures beside it. */
  getNotePath: () => string | undefined
  remoteImages: RemoteImages
}

/** Shows pictures from where they are now; the note keeps the address that it has. */
export const createNoteImage = ({ getNotePath, remoteImages }: NoteImageOptions) =>
  EnhancedImage.extend({
    addNodeView: (): NodeViewRenderer => (props) => {
      const dom = document.createElement('span')
      const image = document.createElement('img')
      let { node } = props
      const show = () => {
        const { src, alt, title } = node.attrs as Record<string, string | null>
        if (remoteImages.mustWait(src ?? ''))
          return dom.replaceChildren(drawRemoteImage(src!, alt, remoteImages.showAll))
        dom.replaceChildren(image)
        image.alt = alt ?? ''
        image.title = title ?? ''
        const shown = node
        void findImage(src ?? '', getNotePath()).then((address) => {
          if (node === shown) image.src = address
        })
      }
      // One that was just put in pushes the cursor behind it out of sight, and itself as well.
      image.addEventListener('load', () => {
        const { editor, getPos } = props
        const distance = editor.state.selection.from - (getPos() ?? Infinity)
        if (editor.isFocused && distance > 0 && distance <= BEHIND) editor.commands.scrollIntoView()
      })
      // The menu of the right button is for what was pressed, or what is selected around it.
      image.addEventListener('mousedown', ({ button }) => {
        const position = props.getPos()
        if (button !== 2 || position === undefined) return
        const { from, to } = props.editor.state.selection
        if (position < from || position >= to) props.editor.commands.setNodeSelection(position)
      })
      show()
      return {
        dom,
        destroy: remoteImages.onShow(show),
        update: (next) => {
          if (next.type !== node.type) return false
          const isOther = !next.sameMarkup(node)
          node = next
          if (isOther) show()
          return true
        },
      }
    },
  })

async function findImage(src: string, notePath: string | undefined): Promise<string> {
  if (src.startsWith('file:')) {
    // The data folder may have moved since the picture was pasted.
    const id = MANAGED.exec(src)?.[1]
    const path = id && (await window.api.file.getPhysicalPath({ id }).catch(() => undefined))
    return toLoadableAddress(path ? toFileUrl(path) : src)
  }
  const isRelative = !/^[a-z][\w+.-]*:|^\/\//i.test(src)
  if (!isRelative || !notePath || !src) return src
  return toLoadableAddress(new URL(src, `${toFileUrl(dirnameSimple(notePath))}/`).href)
}
