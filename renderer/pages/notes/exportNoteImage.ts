import { measureBlocks } from '@renderer/components/rich-editor'
import { type CaptureAction, sharePicture } from '@renderer/conversation/capture/sharePicture'
import { captureScrollable } from '@renderer/services/images'

/** What scrolls the text of the open note. */
function getScrollableElement(): HTMLElement | undefined {
  const boxes = document.querySelectorAll<HTMLElement>('#notes-page div')
  return Array.from(boxes).find(
    (box) =>
      /auto|scroll/.test(getComputedStyle(box).overflowY) && box.querySelector('.ProseMirror, .cm-content'),
  )
}

/** The whole open note as a picture. */
export const exportNoteAsImage = (name: string, action: CaptureAction): Promise<void> =>
  sharePicture(
    name,
    async () => {
      const element = getScrollableElement()
      if (element) await measureBlocks(element)
      const canvas = await captureScrollable({ current: element ?? null })
      if (!canvas) throw new Error('No note is shown')
      return canvas
    },
    action,
  )
