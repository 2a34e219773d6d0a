import { maskApiKey } from '@shared/data/provider'
import { Trash2Icon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { IconButton, popup } from '@renderer/components/kit'
import { SettingInput, SettingRow } from '@renderer/components/settings'
import { labelled } from '@renderer/i18n/formats'

import { normalizeApiKeys, parseApiKeys, removeApiKey } from '../provider/connection/keyList'

interface WebSearchApiKeysProps {
  keys: readonly string[]
  isRequired: boolean
  onStore: (keys: string[]) => Promise<boolean>
}

/** The keys of a service, which take turns, and a field for another one. */
export function WebSearchApiKeys({ keys: stored, isRequired, onStore }: WebSearchApiKeysProps) {
  const { t } = useTranslation()
  const keys = normalizeApiKeys(stored)
  const add = async (text: string) => onStore([...keys, ...parseApiKeys(text)])
  const remove = async (index: number) => {
    const title = t('common.delete_question', { name: maskApiKey(keys[index]!) })
    if (await popup.confirmDeletion({ title })) await onStore(removeApiKey(keys, index) ?? keys)
  }
  const refuseKnown = (text: string) =>
    parseApiKeys(text).some((key) => keys.includes(key))
      ? t('settings.provider.api.key.error.duplicate')
      : undefined
  return (
    <>
      {keys.map((key, index) => (
        <SettingRow key={key} label={<span className="font-mono text-xs">{maskApiKey(key)}</span>}>
          <IconButton
            label={labelled(t('common.delete'), maskApiKey(key))}
            onClick={() => void remove(index)}
          >
            <Trash2Icon aria-hidden />
          </IconButton>
        </SettingRow>
      ))}
      <SettingInput
        key={keys.length}
        label={
          keys.length > 0 ? t('settings.tool.websearch.another_key') : t('settings.provider.api_key.label')
        }
        help={keys.length === 0 && !isRequired && t('settings.tool.websearch.key_optional')}
        value=""
        check={refuseKnown}
        input={{ spellCheck: false, autoComplete: 'off', className: 'font-mono' }}
        onStore={add}
      />
    </>
  )
}
