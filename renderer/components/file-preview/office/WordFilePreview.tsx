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
  return { styles: [...styles.childNodes], pages: [...body.querySelectorAll<HTMLElement>('section.docx')] }
}
