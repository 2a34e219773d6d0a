import { imageExts, readableDocumentExts, textExts } from '@shared/data/file'
import type { TranslateLangCode } from '@shared/data/preference'
import type { TranslateHistory } from '@shared/data/translate'
import { writeAnswer } from '@shared/markdown/keepLines'
import { toPlainMarkdown } from '@shared/markdown/toPlainMarkdown'
import { Settings2Icon } from 'lucide-react'
import { type ComponentProps, type KeyboardEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandRuntime } from '@renderer/command'
import {
  Button,
  copyBy,
  copyText,
  ModelAvatar,
  say,
  toast,
  typeInto,
  useTemporaryValue,
} from '@renderer/components/kit'
import { copyMarkdown } from '@renderer/components/message/markdown/copyMarkdown'
import { Markdown } from '@renderer/components/message/markdown/MarkdownCore'
import { ModelSelector } from '@renderer/components/model-picker'
import { determineTargetLanguage, useDetectLang } from '@renderer/components/translate'
import { isChatModel, useDefaultModel } from '@renderer/hooks/models'
import { useMultiplePreferences } from '@renderer/hooks/usePreference'
import { labelled } from '@renderer/i18n/formats'
import { getFilesFromDropEvent } from '@renderer/services/files/droppedFiles'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'
import { PageFrame } from '@renderer/shell/page/PageFrame'

import {
  appendTranslateInput,
  type Direction,
  getTranslatedContent,
  startTranslation,
  stopTranslation,
  updateTranslation,
  useCurrentTranslation,
} from './currentTranslation'
import { OcrJobWatcher } from './files/OcrJobWatcher'
import { useFileInput } from './files/useFileInput'
import { useFiles } from './files/useFiles'
import { HistoryPanel } from './history/HistoryPanel'
import { useTranslateHistory } from './history/useTranslateHistory'
import { IconButton } from './IconButton'
import { LanguageBar } from './LanguageBar'
import { saveToNotes } from './saveToNotes'
import { createInputScrollHandler, handleScrollSync } from './scrollSync'
import { TranslateSettings } from './settings/TranslateSettings'
import { TranslateInputPane } from './TranslateInputPane'
import { TranslateOutputPane } from './TranslateOutputPane'

const logger = loggerService.withContext('TranslatePage')

const PRIORITIZED_PROVIDER_IDS = ['zentriai', 'openai', 'anthropic', 'google', 'gemini', 'openrouter']
const extensions = [...readableDocumentExts, ...imageExts, ...textExts]

const preferences = {
  source: 'feature.translate.page.source_language',
  target: 'feature.translate.page.target_language',
  isTwoWay: 'feature.translate.page.bidirectional_enabled',
  pair: 'feature.translate.page.bidirectional_pair',
  enableMarkdown: 'feature.translate.page.render_markdown',
  isScrollSyncEnabled: 'feature.translate.page.scroll_sync',
} as const

/** Texts of any length from one language into another. */
export function TranslatePage() {
  const { t } = useTranslation()
  const sourceText = useCurrentTranslation('sourceText')
  const status = useCurrentTranslation('status')
  const detectedLanguage = useCurrentTranslation('detectedLanguage')
  const [settings, setSettings] = useMultiplePreferences(preferences)
  const detectLanguage = useDetectLang()
  const { add } = useTranslateHistory({ add: { rethrowError: false } })
  const { translateModel, setTranslateModel } = useDefaultModel()
  const commands = useCommandRuntime()
  const inputRef = useRef<HTMLTextAreaElement>(null)
  const append = (text: string) => {
    // None while another tab is in front.
    const field = inputRef.current
    const isBegun = field?.value.trim()
    appendTranslateInput(text)
    // Below a long text nobody would see that the file was read.
    if (isBegun) requestAnimationFrame(() => showLast(field!, text))
  }
  const input = useFileInput(append)
  const chooser = useFiles({ extensions })
  const [areSettingsOpen, setAreSettingsOpen] = useState(false)
  const outputRef = useRef<HTMLDivElement>(null)
  const isProgrammaticScrollRef = useRef(false)
  const translating = status === 'translating'

  const findDirection = async (text: string): Promise<Direction | undefined> => {
    const { target, isTwoWay, pair } = settings
    const isAuto = isTwoWay || settings.source === 'auto'
    const source = isAuto
      ? await detectLanguage(text).catch((error: unknown): TranslateLangCode => {
          // Only the choice between two languages needs to know it; models translate without.
          if (isTwoWay) throw error
          logger.warn('The language of the text was not found out', error as Error)
          return 'unknown'
        })
      : settings.source
    const found = determineTargetLanguage({ langCode: source }, { langCode: target }, isTwoWay, [
      { langCode: pair[0] },
      { langCode: pair[1] },
    ])
    if (found.success) return { source, target: found.language.langCode }
    toast.warning(t(`translate.error.${found.errorType}`))
    return undefined
  }
  const translate = () => {
    if (!translateModel) return commands.execute('chat.model.select')
    void startTranslation({
      findDirection,
      onComplete: ({ source, target, ...texts }) =>
        add({ ...texts, sourceLanguage: source, targetLanguage: target }),
    })
  }
  /** Also from the languages: whoever has just chosen one goes on to translate. */
  const translateByKeys = (event: KeyboardEvent<HTMLElement>) => {
    const isWithin = event.currentTarget.contains(event.target as Node)
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || !isWithin) return
    event.preventDefault()
    event.stopPropagation()
    translate()
  }
  const changeText = (text: string) =>
    updateTranslation({
      sourceText: text,
      ...(!text && !translating && { translatedContent: '', status: 'idle', detectedLanguage: undefined }),
    })
  const chooseFile = async () => {
    const files = await chooser.onSelectFile()
    inputRef.current?.focus()
    await input.processFiles(files)
  }

  const swap = () => {
    const source = settings.source === 'auto' ? detectedLanguage : settings.source
    if (translating) stopTranslation()
    if (source && source !== 'unknown') {
      void setSettings({ source: settings.target, target: source })
    }
    const translatedContent = getTranslatedContent()
    if (translatedContent) {
      updateTranslation({
        sourceText: translatedContent,
        translatedContent: sourceText,
        status: 'idle',
        translatedLanguage: source,
      })
    }
  }
  const takeUp = (history: TranslateHistory) => {
    const { sourceLanguage, targetLanguage } = history
    stopTranslation()
    if (!settings.isTwoWay) {
      void setSettings({
        ...(settings.source !== 'auto' && sourceLanguage && { source: sourceLanguage }),
        ...(targetLanguage && { target: targetLanguage }),
      })
    }
    // What was typed there and never translated stands in no history.
    const row = document.activeElement
    typeInto(inputRef.current!, history.sourceText)
    if (row instanceof HTMLElement) row.focus()
    updateTranslation({
      sourceText: history.sourceText,
      translatedContent: history.targetText,
      status: 'done',
      detectedLanguage: history.sourceLanguage ?? undefined,
      translatedLanguage: history.targetLanguage ?? undefined,
    })
    // The keyboard stays in the list, from where others see the translation.
    say(history.targetText, toLang(history.targetLanguage ?? undefined))
  }

  const modelName = translateModel?.name ?? t('translate.choose_model')
  const model = (
    <ModelSelector
      value={translateModel}
      filter={isChatModel}
      shortcut="chat.model.select"
      prioritizedProviderIds={PRIORITIZED_PROVIDER_IDS}
      align="end"
      onSelect={(chosen) => void setTranslateModel(chosen)}
      trigger={
        <Button
          variant="ghost"
          size="sm"
          className="max-w-40 min-w-0 @min-[760px]/translate:max-w-60"
          aria-label={labelled(t('translate.model'), modelName)}
        >
          {translateModel && <ModelAvatar model={translateModel} size={18} />}
          <span className="truncate">{modelName}</span>
        </Button>
      }
    />
  )
  return (
    <PageFrame list={<HistoryPanel onSelect={takeUp} />}>
      <div
        className="@container/translate flex size-full flex-col gap-3 px-4 pt-2.5 pb-4"
        onKeyDownCapture={translateByKeys}
      >
        <div className="flex flex-wrap items-center justify-between gap-2 @min-[480px]/translate:flex-nowrap">
          <LanguageBar
            detectedLanguage={settings.source === 'auto' ? detectedLanguage : undefined}
            onSwap={swap}
          />
          <div className="flex min-w-0 shrink-0 items-center gap-1">
            {model}
            <IconButton aria-label={t('translate.settings.title')} onClick={() => setAreSettingsOpen(true)}>
              <Settings2Icon aria-hidden />
            </IconButton>
          </div>
        </div>
        <div className="flex min-h-0 flex-1 flex-col gap-3 @min-[560px]/translate:flex-row">
          <TranslateInputPane
            text={sourceText}
            lang={toLang(settings.source === 'auto' ? detectedLanguage : settings.source)}
            onTextChange={changeText}
            scrollRef={inputRef}
            translating={translating}
            isReadingImage={input.isOcrRunning}
            isChoosingFile={chooser.selecting}
            onTranslate={translate}
            onStop={stopTranslation}
            onChooseFile={() => void chooseFile()}
            onDropFiles={(event) => void getFilesFromDropEvent(event).then(input.processFiles)}
            onPaste={(event) => void input.onPaste(event)}
            onScroll={() =>
              createInputScrollHandler(
                inputRef,
                outputRef,
                isProgrammaticScrollRef,
                settings.isScrollSyncEnabled,
              )()
            }
          />
          <Translation
            enableMarkdown={settings.enableMarkdown}
            translating={translating}
            notice={status === 'stopped' || status === 'failed' ? t(`translate.status.${status}`) : undefined}
            scrollRef={outputRef}
            onScroll={() => {
              if (!settings.isScrollSyncEnabled || !inputRef.current || !outputRef.current) return
              handleScrollSync(outputRef.current, inputRef.current, isProgrammaticScrollRef)
            }}
          />
        </div>
      </div>
      {input.ocrJobs.map((job) => (
        <OcrJobWatcher key={job.jobId} job={job} onCompleted={append} onSettled={input.onOcrSettled} />
      ))}
      <TranslateSettings open={areSettingsOpen} onClose={() => setAreSettingsOpen(false)} />
    </PageFrame>
  )
}

/** Brings the beginning of what the field ends with into sight. */
function showLast(field: HTMLTextAreaElement, text: string): void {
  const before = document.activeElement
  const start = field.value.length - text.replaceAll('\r\n', '\n').length
  field.setSelectionRange(start, start)
  // The browser scrolls to the caret of a field that gets the keyboard.
  field.blur()
  field.focus()
  // Who writes elsewhere by now goes on there.
  if (before instanceof HTMLElement && before.matches('input, textarea, [contenteditable]')) before.focus()
}

/** For the voice of screen readers, and the shapes of Chinese and Japanese signs. */
const toLang = (code: TranslateLangCode | undefined) => (code === 'unknown' ? undefined : code)

const Formatted = ({ text }: { text: string }) => (
  <Markdown id="translation">{toPlainMarkdown(text)}</Markdown>
)

type TranslationProps = Pick<
  ComponentProps<typeof TranslateOutputPane>,
  'enableMarkdown' | 'translating' | 'notice' | 'scrollRef' | 'onScroll'
>

/** All that is drawn again while the text grows. */
function Translation(props: TranslationProps) {
  const { t } = useTranslation()
  const translatedContent = useCurrentTranslation('translatedContent')
  const translatedLanguage = useCurrentTranslation('translatedLanguage')
  const [copied, setCopied] = useTemporaryValue(false)
  const copy = async () => {
    // What is shown with its formats goes into letters and mails with them.
    const write = () => copyMarkdown(translatedContent, writeAnswer(translatedContent))
    const options = { successMessage: null }
    if (await (props.enableMarkdown ? copyBy(write, options) : copyText(translatedContent, options)))
      setCopied(true)
  }
  const exportToNotes = async () => {
    try {
      await saveToNotes(writeAnswer(translatedContent))
      toast.success(t('notes.saved'))
    } catch (error) {
      tellFailure(error, 'common.save_failed', 'Failed to save the translation to notes')
    }
  }
  return (
    <TranslateOutputPane
      {...props}
      translatedContent={translatedContent}
      lang={toLang(translatedLanguage)}
      renderedMarkdown={<Formatted text={translatedContent} />}
      copied={copied}
      onCopy={() => void copy()}
      onExportToNotes={() => void exportToNotes()}
    />
  )
}
