import { useState } from 'react'

import { Dropzone, DropzoneEmptyState, toast } from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const pictures = { 'image/png': ['.png'], 'image/jpeg': ['.jpg', '.jpeg'] }

function Examples() {
  const [files, setFiles] = useState<File[]>()
  return (
    <Example title="Dropzone" className="*:w-80">
      <div>
        <Dropzone
          src={files}
          accept={pictures}
          maxSize={5 * 1024 * 1024}
          onDrop={setFiles}
          onError={(error) => toast.error(error.message)}
        >
          <DropzoneEmptyState />
          {files?.map((file) => file.name).join(', ')}
        </Dropzone>
      </div>
      <div>
        <Dropzone disabled maxFiles={0}>
          <DropzoneEmptyState />
        </Dropzone>
      </div>
    </Example>
  )
}

export default { title: 'Dropzones', group: 'Fields', Examples } satisfies GallerySection
