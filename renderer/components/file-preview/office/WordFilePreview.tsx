import { toListSigns } from '@shared/utils/listSigns'
import { renderAsync } from 'docx-preview'

import type { FilePreviewPluginProps } from '../plugins'
import type { Archive } from './archive'
import { type DrawnDocument, OfficePreview } from './OfficePreview'

const WordFilePreview = (props: FilePreviewPluginProps) => (
  <OfficePreview {...props} owner="docx" draw={drawWord} />
)
export default WordFilePreview

async function drawWord(archive: Archive, bytes: Uint8Array<ArrayBuffer>): Promise<DrawnDocument> {
  // The library unpacks whatever it gets.
  await archive.verify()
  const [body, styles] = [document.createElement('div'), document.createElement('div')]
  await renderAsync(bytes, body, styles, {
    inWrapper: false,
    ignoreLastRenderedPageBreak: false,
    // Addresses of objects would live as long as the window.
    useBase64URL: true,
    // They are HTML of anybody's making.
    renderAltChunks: false,
  })
  for (const root of [body, styles]) replaceSigns(root)
  return { styles: [...styles.childNodes], pages: [...body.querySelectorAll<HTMLElement>('section.docx')] }
}

/** Points of lists stand in the styles, boxes to tick in the text. */
function replaceSigns(root: Node): void {
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const { data } = texts.currentNode as Text
    const shown = toListSigns(data)
    if (shown !== data) (texts.currentNode as Text).data = shown
  }
}
