import type { LangCode, TranslateLangCode } from '@shared/data/preference'
import type { TranslateLanguage } from '@shared/data/translate'
import { ArrowLeftRightIcon, ArrowRightIcon, RepeatIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, Combobox, type ComboboxOption } from '@renderer/components/kit'
import { UNKNOWN_LANGUAGE, useLanguageLabels, useLanguages } from '@renderer/components/translate'
import { useSetting } from '@renderer/components/settings'
import { withNote } from '@renderer/i18n/formats'

import { IconButton } from './IconButton'

const AUTO_EMOJI = '🌐'
const UNKNOWN_EMOJI = UNKNOWN_LANGUAGE.emoji
const LANGUAGE_SELECT_MIN_WIDTH = 150
const LANGUAGE_SELECT_MAX_WIDTH = 260
const LANGUAGE_SELECT_CHROME_WIDTH = 72

const WIDE = /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\uffe0-\uffe6]/

const displayWidth = (text: string): number =>
  Array.from(text).reduce((width, character) => width + (WIDE.test(character) ? 2 : 1), 0)

/** As wide as its longest language, within reason. */
function getLanguageSelectWidth(options: readonly Pick<ComboboxOption, 'label'>[]): string {
  const characters = Math.max(0, ...options.map(({ label }) => displayWidth(label)))
  return `clamp(${LANGUAGE_SELECT_MIN_WIDTH}px, calc(${characters}ch + ${LANGUAGE_SELECT_CHROME_WIDTH}px), ${LANGUAGE_SELECT_MAX_WIDTH}px)`
}

interface LanguageBarProps {
  /** What the text was found to be, while nobody has chosen a language. */
  detectedLanguage: TranslateLangCode | undefined
  /** Turns the texts round, too. */
  onSwap: () => void
  children?: ReactNode
}

/** From which language into which, or between which two. */
export function LanguageBar({ detectedLanguage, onSwap, children }: LanguageBarProps) {
  const { t } = useTranslation()
  const { languages = [], status } = useLanguages()
  const { getLanguage, getLabel } = useLanguageLabels()
  const [source, setSource] = useSetting('feature.translate.page.source_language')
  const [target, setTarget] = useSetting('feature.translate.page.target_language')
  const [isTwoWay, setIsTwoWay] = useSetting('feature.translate.page.bidirectional_enabled')
  const [pair, setPair] = useSetting('feature.translate.page.bidirectional_pair')

  const options = languages.map((language: TranslateLanguage) => ({
    value: language.langCode,
    label: getLabel(language),
    icon: <span aria-hidden>{language.emoji}</span>,
  }))
  const detected =
    detectedLanguage && detectedLanguage !== 'unknown' ? getLabel(getLanguage(detectedLanguage)) : undefined
  const autoLabel = t('translate.auto_detect')
  const auto = {
    value: 'auto',
    label: detected ? withNote(autoLabel, detected) : autoLabel,
    icon: <span aria-hidden>{AUTO_EMOJI}</span>,
  }
  const width = getLanguageSelectWidth(options)

  const renderPicker = (
    role: 'source' | 'target',
    value: string,
    choices: typeof options,
    onChange: (code: string) => void,
  ) => {
    const label = t(role === 'source' ? 'translate.source_language' : 'translate.target_language')
    const language = getLanguage(value as TranslateLangCode)
    const option = choices.find((choice) => choice.value === value)
    const icon =
      option?.icon ?? (role === 'target' && <span aria-hidden>{language.emoji || UNKNOWN_EMOJI}</span>)
    return (
      <Combobox
        aria-label={label}
        options={choices}
        value={value}
        onChange={(code) => code && onChange(code)}
        searchable
        emptyText={t('translate.custom.missing')}
        size="sm"
        style={{ width }}
        className="min-w-20 shrink"
        renderValue={() => (
          <span className="flex min-w-0 flex-1 items-center gap-2">
            {icon}
            <span title={option?.label ?? getLabel(language)} className="truncate">
              {option?.label ?? getLabel(language)}
            </span>
          </span>
        )}
      />
    )
  }
  const choosePair = (place: 0 | 1, code: string) => {
    const other = pair[place === 0 ? 1 : 0]
    // Choosing the other one turns the pair round.
    const next: [LangCode, LangCode] =
      code === other ? [pair[1], pair[0]] : place === 0 ? [code, other] : [other, code]
    void setPair(next)
  }
  const toggleTwoWay = () => {
    const chosen = source === 'auto' ? detectedLanguage : source
    const from = chosen && chosen !== 'unknown' && chosen !== target ? chosen : undefined
    // It goes on with the languages at hand.
    const isAtHand = pair.includes(target) && (!from || pair.includes(from))
    if (!isTwoWay && !isAtHand) void setPair([from ?? pair[0], target])
    void setIsTwoWay(!isTwoWay)
  }
  return (
    // Its fields are as wide as the languages need, which come a moment later.
    <div className={cn('flex min-w-0 items-center gap-1.5', status === 'loading' && 'invisible')}>
      {isTwoWay ? (
        <>
          {renderPicker('source', pair[0], options, (code) => choosePair(0, code))}
          <ArrowLeftRightIcon aria-hidden className="mx-1.5 size-4 text-icon" />
          {renderPicker('target', pair[1], options, (code) => choosePair(1, code))}
        </>
      ) : (
        <>
          {renderPicker('source', source, [auto, ...options], (code) => void setSource(code))}
          <IconButton aria-label={t('translate.swap')} onClick={onSwap}>
            <ArrowRightIcon aria-hidden />
          </IconButton>
          {renderPicker('target', target, options, (code) => void setTarget(code))}
        </>
      )}
      <IconButton
        tone="primary"
        active={isTwoWay}
        aria-pressed={isTwoWay}
        aria-label={t('translate.two_way')}
        onClick={toggleTwoWay}
      >
        <RepeatIcon aria-hidden />
      </IconButton>
      {children}
    </div>
  )
}
