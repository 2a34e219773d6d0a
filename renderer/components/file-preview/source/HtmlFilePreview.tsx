import { dirnameSimple } from '@shared/data/file'

import { GuestFrame } from '@renderer/components/guest-frame'

import type { FilePreviewPluginProps } from '../plugins'
import { SourceFilePreview } from './SourceFilePreview'

/** A page from the disk, with the pictures and styles beside it. Its scripts reach nothing else. */
export default function HtmlFilePreview(props: FilePreviewPluginProps) {
  return (
    <SourceFilePreview {...props} kind="html" maxMebibytes={10}>
      {(html) => (
        // Pages count on white paper.
        <GuestFrame
          html={html}
          title={props.fileName}
          folder={dirnameSimple(props.filePath)}
          className="bg-white scheme-light"
        />
      )}
    </SourceFilePreview>
  )
}
