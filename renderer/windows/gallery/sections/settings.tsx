import { useState } from 'react'

import { Button, Input, OptionSelect, SegmentedControl, Switch } from '@renderer/components/kit'
import {
  SettingGroup,
  SettingHelpLink,
  SettingHelpTextRow,
  SettingRow,
  SettingsContentColumn,
} from '@renderer/components/settings'

import { Example, type GallerySection } from '../section'

const FONTS = [
  { value: 'calder', label: 'Calder Sans' },
  { value: 'inter', label: 'Inter' },
]

function Examples() {
  const [isOn, setIsOn] = useState(true)
  const [font, setFont] = useState('calder')
  return (
    <Example
      title="A settings page"
      note="A label is tied to its control when the control takes what the row gives it."
      className="h-130 items-stretch overflow-hidden rounded-xl border"
    >
      <SettingsContentColumn title="Appearance" actions={<Button size="sm">Add a theme</Button>}>
        <SettingGroup title="Text">
          <SettingRow
            label="Font"
            error="Calder Sans is not installed on this computer. Inter is used instead."
          >
            {(field) => (
              <OptionSelect
                {...field}
                size="sm"
                className="w-44"
                value={font}
                options={FONTS}
                onValueChange={setFont}
              />
            )}
          </SettingRow>
          <SettingRow label="Address of your own style sheet">
            {(field) => <Input className="w-64" placeholder="https://" {...field} />}
          </SettingRow>
        </SettingGroup>
        <SettingGroup title="Window">
          <SettingRow label="Menu style" help="The application restarts to change the menus.">
            {(field) => (
              <SegmentedControl
                size="sm"
                defaultValue="own"
                options={[
                  { value: 'own', label: 'Vorelith' },
                  { value: 'system', label: 'System' },
                ]}
                {...field}
              />
            )}
          </SettingRow>
          <SettingRow label="Use the system’s title bar">
            {(field) => <Switch checked={isOn} onCheckedChange={setIsOn} {...field} />}
          </SettingRow>
          <SettingRow label="Your own styles" help="CSS that is applied to every window.">
            <Button size="sm" variant="outline">
              Edit
            </Button>
          </SettingRow>
          <SettingHelpTextRow>
            Styles can change everything.{' '}
            <SettingHelpLink href="https://example.com">Learn more</SettingHelpLink>
          </SettingHelpTextRow>
        </SettingGroup>
      </SettingsContentColumn>
    </Example>
  )
}

export default { title: 'Settings pages', group: 'Layout', Examples } satisfies GallerySection
