import { PersistedLangCodeSchema } from '@shared/data/preference'
import { BUILTIN_LANG_CODES, type TranslateLanguage, UNKNOWN_LANG_CODE } from '@shared/data/translate'
import { PlusIcon, Trash2Icon } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, FieldError, Input, PageSidePanelSection } from '@renderer/components/kit'
import { useLanguages } from '@renderer/components/translate'
import { useMutation } from '@renderer/hooks/dataApi'
import { findLanguageCode, labelled } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

import { IconButton } from '../IconButton'
import { EmojiPicker } from './EmojiPicker'

const options = { refresh: ['/translate/languages'] }

function reportFailure(error: unknown): void {
  tellFailure(error, 'common.save_failed', 'Failed to change custom languages')
}

/** Languages that the user has added to those that are always there. */
export function CustomLanguageList() {
  const { t } = useTranslation()
  const { languages = [] } = useLanguages()
  const [isAdding, setIsAdding] = useState(false)
  const own = languages.filter(
    ({ langCode }) => langCode !== UNKNOWN_LANG_CODE && !BUILTIN_LANG_CODES.has(langCode),
  )
  const addLabel = t('translate.custom.add')
  const close = () => setIsAdding(false)
  return (
    <PageSidePanelSection
      title={t('translate.custom.label')}
      actions={
        own.length > 0 && (
          <span className="text-xs text-muted-foreground">{t('code.count', { count: own.length })}</span>
        )
      }
    >
      {own.map((language) => (
        <CustomLanguageRow key={language.langCode} language={language} />
      ))}
      {isAdding ? (
        <AddCustomLanguageForm languages={languages} onAdded={close} onCancel={close} />
      ) : (
        <Button variant="outline" className="w-full" aria-label={addLabel} onClick={() => setIsAdding(true)}>
          <PlusIcon aria-hidden />
          {addLabel}
        </Button>
      )}
    </PageSidePanelSection>
  )
}

function CustomLanguageRow({ language }: { language: TranslateLanguage }) {
  const { t } = useTranslation()
  const { langCode, value, emoji } = language
  const [name, setName] = useState(value)
  const { trigger: update } = useMutation('PATCH', '/translate/languages/:langCode', options)
  const { trigger: remove } = useMutation('DELETE', '/translate/languages/:langCode', options)
  const params = { langCode }
  const rename = () => {
    const next = name.trim()
    if (!next) setName(value)
    else if (next !== value) update({ params, body: { value: next } }).catch(reportFailure)
  }
  return (
    <div className="flex items-center gap-2">
      <EmojiPicker
        value={emoji}
        onChange={(next) => void update({ params, body: { emoji: next } }).catch(reportFailure)}
      />
      <Input
        aria-label={t('translate.custom.name')}
        value={name}
        className="h-8 min-w-0 flex-1"
        onChange={(event) => setName(event.target.value)}
        onBlur={rename}
        onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
      />
      <span className="text-xs text-muted-foreground">{langCode}</span>
      <IconButton
        tone="destructive"
        aria-label={labelled(t('common.delete'), value)}
        onClick={() => void remove({ params }).catch(reportFailure)}
      >
        <Trash2Icon aria-hidden />
      </IconButton>
    </div>
  )
}

interface AddCustomLanguageFormProps {
  languages: readonly TranslateLanguage[]
  onAdded: () => void
  onCancel: () => void
}

function AddCustomLanguageForm({ languages, onAdded, onCancel }: AddCustomLanguageFormProps) {
  const { t } = useTranslation()
  const [emoji, setEmoji] = useState('🏳️')
  const [value, setValue] = useState('')
  const [ownCode, setOwnCode] = useState<string>()
  const { trigger: create, isLoading } = useMutation('POST', '/translate/languages', options)

  const code = ownCode ?? findLanguageCode(value) ?? ''
  const langCode = code.trim().toLowerCase()
  const getFault = () => {
    if (!langCode) return undefined
    if (!PersistedLangCodeSchema.safeParse(langCode).success) return t('translate.custom.invalid_code')
    return languages.some((language) => language.langCode === langCode)
      ? t('translate.custom.known_code')
      : undefined
  }
  const fault = getFault()
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    try {
      await create({ body: { langCode, value: value.trim(), emoji } })
      onAdded()
    } catch (error) {
      reportFailure(error)
    }
  }
  return (
    <form className="flex flex-col gap-2" onSubmit={(event) => void submit(event)}>
      <div className="flex items-center gap-2">
        <EmojiPicker value={emoji} onChange={setEmoji} />
        <Input
          autoFocus
          aria-label={t('translate.custom.name')}
          placeholder={t('translate.custom.name')}
          value={value}
          className="h-8 min-w-0 flex-1"
          onChange={(event) => setValue(event.target.value)}
        />
        <Input
          aria-label={t('translate.custom.code')}
          placeholder="pt-br"
          value={code}
          aria-invalid={Boolean(fault)}
          className="h-8 w-20"
          onChange={(event) => setOwnCode(event.target.value)}
        />
      </div>
      {fault && <FieldError>{fault}</FieldError>}
      <div className="flex justify-end gap-2">
        <Button type="button" variant="outline" size="sm" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
        <Button type="submit" size="sm" disabled={isLoading || !langCode || !value.trim() || Boolean(fault)}>
          {t('common.add')}
        </Button>
      </div>
    </form>
  )
}
