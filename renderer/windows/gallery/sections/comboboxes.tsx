import { DatabaseIcon, ServerIcon } from 'lucide-react'
import { useState } from 'react'

import { Combobox, LanguageSelect } from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const channels = [
  { value: 'discord', label: 'Discord', description: 'Two active chats' },
  { value: 'slack', label: 'Slack', description: 'One active chat' },
  { value: 'telegram', label: 'Telegram', description: 'No active chat' },
  { value: 'wechat', label: 'WeChat', disabled: true, description: 'Not connected' },
]

const presets = [
  { value: 'local', label: 'Local server', icon: <ServerIcon size={16} aria-hidden /> },
  { value: 'cloud', label: 'Cloud service', icon: <DatabaseIcon size={16} aria-hidden /> },
]

const languages = [
  { langCode: 'en-us', value: 'English' },
  { langCode: 'de-de', value: 'German' },
  { langCode: 'ja-jp', value: 'Japanese' },
]

function Examples() {
  const [some, setSome] = useState(['slack', 'discord'])
  const [one, setOne] = useState('local')
  const [typed, setTyped] = useState('telegram')
  const [language, setLanguage] = useState('de-de')
  return (
    <>
      <Example title="Several values" className="grid w-72">
        <div data-shot="chips">
          <Combobox
            aria-label="Channels"
            multiple
            options={channels}
            value={some}
            onChange={setSome}
            placeholder="Select channels"
          />
        </div>
        <Combobox aria-label="Disabled" multiple disabled options={channels} value={['slack']} />
        <Combobox aria-label="Wrong" multiple error options={channels} value={[]} placeholder="Choose one" />
      </Example>
      <Example title="One value" className="grid w-72">
        <Combobox aria-label="Preset" options={presets} value={one} onChange={setOne} />
        <Combobox
          aria-label="Short list"
          searchable={false}
          options={presets}
          value={one}
          onChange={setOne}
          size="sm"
        />
        <div data-shot="typed">
          <Combobox
            aria-label="Typed into the field"
            searchPlacement="trigger"
            options={channels}
            value={typed}
            onChange={setTyped}
          />
        </div>
      </Example>
      <Example title="Language" className="grid w-48">
        <LanguageSelect
          aria-label="Target language"
          showSearch
          languages={languages}
          value={language}
          onChange={setLanguage}
        />
        <LanguageSelect aria-label="Still loading" languages={undefined} onChange={setLanguage} />
      </Example>
    </>
  )
}

export default { title: 'Comboboxes', group: 'Choices', Examples } satisfies GallerySection
