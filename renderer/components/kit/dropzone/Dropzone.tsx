import { UploadIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { type ChangeEvent, createContext, type DragEvent, type ReactNode, useContext, useRef } from 'react'

import { Button } from '../button/Button'
import { cn } from '../classes'
import { useDrag } from '../hooks/useDrag'
import { describeRules, type FileRejection, type FileRules, sortFiles } from './fileRules'

type FileEvent = DragEvent<HTMLElement> | ChangeEvent<HTMLInputElement>

export interface DropzoneProps extends FileRules {
  /** The files that were chosen already. */
  src?: File[]
  onDrop?: (files: File[], rejections: FileRejection[], event: FileEvent) => void
  /** Called with the first reason when any file is rejected; `onDrop` gets none of the files then. */
  onError?: (error: Error) => void
  disabled?: boolean
  className?: string
  children?: ReactNode
}

type DropzoneSettings = FileRules & Pick<DropzoneProps, 'src'>

const DropzoneContext = createContext<DropzoneSettings | null>(null)

export function useDropzoneContext(): DropzoneSettings {
  const settings = useContext(DropzoneContext)
  if (!settings) throw new Error('useDropzoneContext must be used within a Dropzone')
  return settings
}

/** An area that takes files by drag and drop or through the system's file chooser. */
export function Dropzone({ src, accept, maxFiles = 1, maxSize, minSize, ...rest }: DropzoneProps) {
  const settings = { src, accept, maxFiles, maxSize, minSize }
  // Other files remount the area, which also resets a drag in progress.
  const key = src?.map(({ name, size, lastModified }) => `${name}:${size}:${lastModified}`).join('|')
  return (
    <DropzoneContext key={key} value={settings}>
      <DropArea {...rest} />
    </DropzoneContext>
  )
}

function DropArea({
  onDrop,
  onError,
  disabled,
  className,
  children,
}: Pick<DropzoneProps, 'onDrop' | 'onError' | 'disabled' | 'className' | 'children'>) {
  const rules = useDropzoneContext()
  const input = useRef<HTMLInputElement>(null)

  const take = (files: FileList | null, event: FileEvent) => {
    if (disabled || !files?.length) return
    const { accepted, rejections } = sortFiles([...files], rules)
    if (rejections.length > 0) {
      onError?.(new Error(rejections[0]?.reasons[0] ?? 'File upload rejected'))
      return
    }
    onDrop?.(accepted, rejections, event)
  }

  const drag = useDrag((event) => take(event.dataTransfer.files, event))

  return (
    <Button
      type="button"
      variant="outline"
      disabled={disabled}
      className={cn(
        'relative h-auto w-full flex-col overflow-hidden p-8 whitespace-normal',
        drag.isDragging && !disabled && 'ring-1 ring-primary/40',
        className,
      )}
      onClick={() => input.current?.click()}
      onDragEnter={drag.handleDragEnter}
      onDragOver={drag.handleDragOver}
      onDragLeave={drag.handleDragLeave}
      onDrop={drag.handleDrop}
    >
      <input
        ref={input}
        type="file"
        hidden
        disabled={disabled}
        multiple={rules.maxFiles !== 1}
        accept={rules.accept && Object.entries(rules.accept).flat(2).join(',')}
        // Opening the chooser clicks this input. Bubbling up to the button, the click would open it again.
        onClick={(event) => event.stopPropagation()}
        onChange={(event) => {
          take(event.target.files, event)
          // So that choosing the same file again counts as a change.
          event.target.value = ''
        }}
      />
      {children}
    </Button>
  )
}

interface DropzoneEmptyStateProps {
  children?: ReactNode
  className?: string
}

/** Hint on how to add files and which types are accepted, shown until there are some. */
export function DropzoneEmptyState({ children, className }: DropzoneEmptyStateProps) {
  const { t } = useTranslation()
  const { src, ...rules } = useDropzoneContext()
  if (src) return null
  if (children) return children
  const caption = describeRules(rules)
  return (
    <span
      data-ui="ui.dropzone-empty-state"
      className={cn('flex flex-col items-center justify-center', className)}
    >
      <span className="flex size-8 items-center justify-center rounded-md bg-accent text-muted-foreground">
        <UploadIcon size={16} aria-hidden />
      </span>
      <span className="my-2 text-sm font-medium">
        {t(rules.maxFiles === 1 ? 'common.upload_file' : 'common.upload_files')}
      </span>
      <span className="text-xs font-normal text-muted-foreground">{t('common.drop_or_click')}</span>
      {caption && <span className="text-xs font-normal text-muted-foreground">{caption}.</span>}
    </span>
  )
}
