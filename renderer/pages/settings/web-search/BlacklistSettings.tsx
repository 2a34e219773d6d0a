import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, TextareaInput } from '@renderer/components/kit'
import { SettingHelpText, useSetting } from '@renderer/components/settings'
import { useWhenLeft } from '@renderer/hooks/useWhenLeft'
import { formatList } from '@renderer/i18n/formats'

import { parseWebSearchBlacklistInput } from './parseWebSearchBlacklistInput'

/** The websites that no search finds, one a line. Several lines belong together, so they are stored with a button. */
export function BlacklistSettings() {
  const { t } = useTranslation()
  const id = useId()
  const [domains, store] = useSetting('chat.web_search.exclude_domains')
  const [draft, setDraft] = useState<string>()
  const [invalidEntries, setInvalidEntries] = useState<readonly string[]>([])
  const saved = domains.join('\n')

  const save = async () => {
    const { validDomains, invalidEntries: invalid } = parseWebSearchBlacklistInput(draft ?? saved)
    setInvalidEntries(invalid)
    if (invalid.length === 0 && (await store(validDomains))) setDraft(undefined)
  }
  useWhenLeft(() => {
    if (draft !== undefined && draft !== saved) void store(parseWebSearchBlacklistInput(draft).validDomains)
  })
  return (
    <div className="flex flex-col gap-2 px-4 py-3">
      <label htmlFor={id} className="text-sm">
        {t('settings.tool.websearch.blacklist')}
      </label>
      <TextareaInput
        id={id}
        rows={3}
        spellCheck={false}
        className="font-mono text-sm"
        placeholder={t('settings.tool.websearch.blacklist_tooltip')}
        value={draft ?? saved}
        hasError={invalidEntries.length > 0}
        onValueChange={setDraft}
      />
      {invalidEntries.length > 0 && (
        <SettingHelpText role="alert" className="text-destructive">
          {t('settings.tool.websearch.blacklist_invalid_entries', { entries: formatList(invalidEntries) })}
          <br />
          {t('settings.tool.websearch.blacklist_tooltip')}
        </SettingHelpText>
      )}
      {draft !== undefined && draft !== saved && (
        <Button size="sm" variant="outline" className="self-end" onClick={() => void save()}>
          {t('common.save')}
        </Button>
      )}
    </div>
  )
}
