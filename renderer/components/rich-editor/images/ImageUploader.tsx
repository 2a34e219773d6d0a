import { ImagePlusIcon } from 'lucide-react'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'

import { formatFileSize } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'
import { toPlainAddress } from '@renderer/services/webAddress'

import {
  Button,
  Dialog,
  DialogContent,
  DialogHeader,
  DialogTitle,
  Dropzone,
  Input,
  Spinner,
  toast,
} from '../../kit'
import { useRequest } from '../views/useRequest'
import type { ImageUploaderRequest } from './requests'
import { stemOf, storeImage } from './storeImage'

const MAX_IMAGE_SIZE = 10 * 1024 * 1024

/** A picture from this computer, which is kept with the note's others, or from an address. */
export function ImageUploader() {
  const [request, close] = useRequest<ImageUploaderRequest>('openImageUploader')
  return request && <Uploader request={request} close={close} />
}

function Uploader({ request, close }: { request: ImageUploaderRequest; close: () => void }) {
  const { t } = useTranslation()
  const [address, setAddress] = useState('')
  const [isStoring, setIsStoring] = useState(false)

  const finish = (tell: () => void) => {
    // While it is open, the dialog keeps the focus that the text wants.
    flushSync(close)
    tell()
  }
  const fail = (error: unknown) => {
    tellFailure(error, 'richEditor.image.failed', 'Failed to add an image')
  }
  const keep = async ([file]: File[]) => {
    if (!file) return
    setIsStoring(true)
    try {
      const { src, alt } = await storeImage(file, stemOf(file))
      finish(() => request.onImageSelect(src, alt))
    } catch (error) {
      fail(error)
    } finally {
      setIsStoring(false)
    }
  }
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && finish(request.onCancel)}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>{t('richEditor.image.placeholder')}</DialogTitle>
        </DialogHeader>
        <Dropzone
          accept={{ 'image/*': ['.png', '.jpg', '.jpeg', '.gif', '.webp', '.svg', '.avif', '.bmp'] }}
          maxSize={MAX_IMAGE_SIZE}
          disabled={isStoring}
          onDrop={(files) => void keep(files)}
          onError={() => toast.error(t('richEditor.image.refused', { size: formatFileSize(MAX_IMAGE_SIZE) }))}
        >
          {isStoring ? <Spinner /> : <ImagePlusIcon className="size-6 text-muted-foreground" />}
          <span className="text-sm font-normal text-muted-foreground">{t('richEditor.image.choose')}</span>
        </Dropzone>
        <form
          className="flex gap-2"
          onSubmit={(event) => {
            event.preventDefault()
            finish(() => request.onImageSelect(toPlainAddress(address)))
          }}
        >
          <Input
            aria-label={t('richEditor.image.address')}
            placeholder="https://"
            value={address}
            onChange={(event) => setAddress(event.target.value)}
          />
          <Button type="submit" disabled={!address.trim()}>
            {t('common.add')}
          </Button>
        </form>
      </DialogContent>
    </Dialog>
  )
}
