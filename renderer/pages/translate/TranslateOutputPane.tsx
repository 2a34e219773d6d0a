import { CheckIcon, CopyIcon, NotebookPenIcon } from 'lucide-react'
import type { ReactNode, RefObject } from 'react'
import { useTranslation } from 'react-i18next'

import { onFirstClick, Spinner } from '@renderer/components/kit'
import { ReadOut } from '@renderer/components/message/ReadOut'
import { formatNumber } from '@renderer/i18n/formats'

import { IconButton } from './IconButton'

interface TranslateOutputPaneProps {
  translatedContent: string
  lang: string | undefined
  /** The same, formatted. */
  renderedMarkdown: ReactNode
  enableMarkdown: boolean
  translating: boolean
  copied: boolean
  /** Why there is no whole translation. */
  notice?: ReactNode
  scrollRef: RefObject<HTMLDivElement | null>
  onCopy: () => void
  onExportToNotes: () => void
  onScroll: () => void
}

export function TranslateOutputPane({
  translatedContent,
  lang,
  renderedMarkdown,
  enableMarkdown,
  translating,
  copied,
  notice,
  scrollRef,
  onCopy,
  onExportToNotes,
  onScroll,
}: TranslateOutputPaneProps) {
  const { t } = useTranslation()
  const renderContent = () => {
    if (translatedContent) {
      return (
        <div lang={lang}>{enableMarkdown ? renderedMarkdown : <PlainText text={translatedContent} />}</div>
      )
    }
    if (!translating) {
      return !notice && <span className="text-muted-foreground">{t('translate.output.placeholder')}</span>
    }
    return (
      <span className="flex items-center gap-2 text-muted-foreground">
        <Spinner className="size-4" />
        {t('translate.processing')}
      </span>
    )
  }
  return (
    <section
      data-ui="translate.output"
      aria-label={t('translate.output.label')}
      aria-busy={translating}
      className="relative flex min-h-0 flex-1 flex-col rounded-xl border bg-card"
    >
      <div
        ref={scrollRef}
        data-select-all
        className="min-h-0 flex-1 overflow-y-auto px-4 pt-3.5 pr-11 text-base leading-relaxed select-text"
        onScroll={onScroll}
      >
        {renderContent()}
        {notice && (
          <p role="status" className="mt-2 text-sm text-warning">
            {notice}
          </p>
        )}
      </div>
      <ReadOut coming={translating ? 'translation' : ''} getMarkdown={() => translatedContent} lang={lang} />
      <div className="absolute top-2.5 right-2.5">
        <IconButton aria-label={t('common.copy')} disabled={!translatedContent} onClick={onCopy}>
          {copied ? <CheckIcon aria-hidden /> : <CopyIcon aria-hidden />}
        </IconButton>
      </div>
      <footer className="flex h-12 shrink-0 items-center gap-2 px-2.5 text-xs text-muted-foreground">
        <span className="min-w-0 flex-1 pl-1.5 tabular-nums">
          {translatedContent && formatNumber(translatedContent.length)}
        </span>
        <IconButton
          aria-label={t('notes.save')}
          disabled={!translatedContent.trim()}
          onClick={onFirstClick(onExportToNotes)}
        >
          <NotebookPenIcon aria-hidden />
        </IconButton>
      </footer>
    </section>
  )
}

/** Each paragraph stands by itself: of a long text that grows the browser then lays out only the last one. */
const PlainText = ({ text }: { text: string }) => (
  <div className="wrap-anywhere whitespace-pre-wrap">
    {text.split(/(?<=\n)(?!\n)/).map((paragraph, index) => (
      <div key={index} className="[unicode-bidi:plaintext]">
        {paragraph}
      </div>
    ))}
  </div>
)
