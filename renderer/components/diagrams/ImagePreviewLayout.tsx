import { type ReactNode, type Ref, type RefObject, useImperativeHandle } from 'react'

import { Alert, LoadingIcon, cn } from '@renderer/components/kit'

import { ImageToolbar } from './ImageToolbar'
import { type ImageTools, useImageTools } from './useImageTools'

/** What a preview lets the code block around it do with the picture. */
export type PreviewHandle = ImageTools

export interface ImagePreviewLayoutProps {
  /** The element that the picture is drawn into. */
  children: ReactNode
  imageRef: RefObject<HTMLElement | null>
  ref?: Ref<PreviewHandle>
  /** Names the kind of picture. */
  source?: string
  loading?: boolean
  error?: string
  enableToolbar?: boolean
  className?: string
}

/** The frame of a picture that is drawn from source code. */
export function ImagePreviewLayout({
  children,
  imageRef,
  ref,
  source = 'svg',
  loading,
  error,
  enableToolbar,
  className,
}: ImagePreviewLayoutProps) {
  const tools = useImageTools(imageRef, {
    imgSelector: 'svg',
    prefix: source,
    enableDrag: true,
    enableWheelZoom: true,
  })
  useImperativeHandle(ref, () => tools, [tools])
  return (
    <div
      className={cn('image-preview-layout group relative flex flex-col', className)}
      aria-busy={loading}
      data-toolbar={(enableToolbar && !error) || undefined}
      data-failed={Boolean(error) || undefined}
    >
      {loading && (
        <div className="pointer-events-none absolute inset-0 z-1 flex min-h-8 items-center justify-center">
          <LoadingIcon className="text-muted-foreground" size={20} />
        </div>
      )}
      {error && (
        <div className="p-2">
          <Alert
            type="error"
            showIcon
            className="font-mono text-xs whitespace-pre-wrap"
            description={error}
          />
        </div>
      )}
      {children}
      {enableToolbar && !error && <ImageToolbar {...tools} />}
    </div>
  )
}
