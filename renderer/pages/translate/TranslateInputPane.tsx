import { LanguagesIcon, PaperclipIcon, SquareIcon, XIcon } from 'lucide-react'
import { type ComponentProps, type RefObject, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn, onFirstClick, Spinner, useCaretAtEnd } from '@renderer/components/kit'
import { formatNumber } from '@renderer/i18n/formats'

import { IconButton } from './IconButton'

interface TranslateInputPaneProps extends Pick<ComponentProps<'textarea'>, 'lang' | 'onPaste' | 'onScroll'> {
  text: string
  onTextChange: (text: string) => void
  scrollRef: RefObject<HTMLTextAreaElement | null>
  translating: boolean
  isReadingImage: boolean
  isChoosingFile: boolean
  onTranslate: () => void
  onStop: () => void
  onChooseFile: () => void
  onDropFiles: (event: DragEvent) => void
}

/** What is to be translated: typed, pasted, dropped or read from a file. */
export function TranslateInputPane({
  text,
  onTextChange,
  scrollRef,
  translating,
  isReadingImage,
  isChoosingFile,
  onTranslate,
  onStop,
  onChooseFile,
  onDropFiles,
  ...field
}: TranslateInputPaneProps) {
  const { t } = useTranslation()
  const [isOver, setIsOver] = useState(false)
  useCaretAtEnd(scrollRef)
  /** As if it was typed: one writes on, and Ctrl+Z brings the text back. */
  const clear = () => {
    scrollRef.current!.select()
    document.execCommand('delete')
  }
  return (
    <section
      data-ui="translate.input"
      className={cn(
        'relative flex min-h-0 flex-1 flex-col rounded-xl border border-input bg-field shadow-xs focus-within:border-primary',
        isOver && 'border-primary ring-3 ring-primary/20',
      )}
      onDragOver={(event) => {
        // A text goes where it is dropped, which the browser shows meanwhile.
        if (!event.dataTransfer.types.includes('Files')) return
        event.preventDefault()
        setIsOver(true)
      }}
      onDragLeave={() => setIsOver(false)}
      onDrop={(event) => {
        setIsOver(false)
        if (event.dataTransfer.files.length === 0) return
        event.preventDefault()
        onDropFiles(event.nativeEvent)
      }}
    >
      <textarea
        {...field}
        ref={scrollRef}
        autoFocus
        dir="auto"
        value={text}
        aria-label={t('translate.input.placeholder')}
        placeholder={t('translate.input.placeholder')}
        className="min-h-0 flex-1 resize-none bg-transparent px-4 pt-3.5 pr-11 text-base leading-relaxed outline-none placeholder:text-muted-foreground"
        onChange={(event) => onTextChange(event.target.value)}
      />
      {text && (
        <div className="absolute top-2.5 right-2.5">
          <IconButton aria-label={t('common.clear')} onClick={clear}>
            <XIcon aria-hidden />
          </IconButton>
        </div>
      )}
      <footer className="flex h-12 shrink-0 items-center gap-2 pr-2.5 pl-2.5">
        <IconButton aria-label={t('translate.files.choose')} disabled={isChoosingFile} onClick={onChooseFile}>
          <PaperclipIcon aria-hidden />
        </IconButton>
        <span className="flex min-w-0 flex-1 items-center gap-2 text-xs text-muted-foreground tabular-nums">
          {isReadingImage ? (
            <>
              <Spinner className="size-3.5" />
              {t('translate.files.reading_image')}
            </>
          ) : (
            text && formatNumber(text.length)
          )}
        </span>
        {translating ? (
          <Button variant="outline" size="sm" onClick={onFirstClick(onStop)}>
            <SquareIcon aria-hidden className="fill-current" />
            {t('translate.stop')}
          </Button>
        ) : (
          <Button size="sm" disabled={!text.trim()} onClick={onFirstClick(onTranslate)}>
            <LanguagesIcon aria-hidden />
            {t('translate.action')}
          </Button>
        )}
      </footer>
    </section>
  )
}
