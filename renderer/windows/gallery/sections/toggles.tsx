import { useState } from 'react'

import {
  Checkbox,
  DescriptionSwitch,
  EditableNumber,
  Label,
  SegmentedControl,
  Switch,
  TogglePill,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const modes = [
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
  { value: 'system', label: 'System' },
]

function Examples() {
  const [minutes, setMinutes] = useState<number | null>(15)
  return (
    <>
      <Example title="Checkbox" className="gap-5">
        {([true, false, 'indeterminate'] as const).map((checked) => (
          <Label key={String(checked)} className="font-normal">
            <Checkbox defaultChecked={checked} />
            {checked === true ? 'Chosen' : checked ? 'Some of it' : 'Not chosen'}
          </Label>
        ))}
        <Label className="font-normal">
          <Checkbox size="sm" defaultChecked />
          Small
        </Label>
        <Checkbox aria-label="Disabled" disabled defaultChecked />
      </Example>
      <Example title="Switch">
        {(['xs', 'sm', 'md', 'lg'] as const).map((size) => (
          <Switch key={size} size={size} defaultChecked aria-label={size} />
        ))}
        <Switch aria-label="Off" />
        <Switch aria-label="Busy and on" loading defaultChecked />
        <Switch aria-label="Busy and off" loading />
        <Switch aria-label="Disabled" disabled defaultChecked />
      </Example>
      <Example title="Switch with a description" className="*:w-80">
        <DescriptionSwitch
          label="Start with the system"
          description="Opens quietly in the background."
          defaultChecked
        />
        <DescriptionSwitch size="sm" position="left" label="Small, switch first" description="On the left." />
      </Example>
      <Example title="Segmented control">
        <SegmentedControl aria-label="Theme" options={modes} defaultValue="dark" />
        <SegmentedControl aria-label="Small" size="sm" options={modes} />
        <SegmentedControl aria-label="Disabled" disabled options={modes} />
      </Example>
      <Example title="Pills">
        <TogglePill isOn>Thinks</TogglePill>
        <TogglePill isOn={false}>Sees pictures</TogglePill>
      </Example>
      <Example title="Number" note="Arrow keys step; a value beyond the bounds becomes the bound.">
        <EditableNumber
          aria-label="Keep alive"
          value={minutes}
          onChange={setMinutes}
          min={0}
          max={120}
          step={5}
          suffix="min"
        />
        <EditableNumber aria-label="Price" value={5} precision={2} align="end" />
        <EditableNumber aria-label="Small" size="small" value={3} align="center" className="w-16" />
        <EditableNumber aria-label="Disabled" value={8} disabled className="w-16" />
      </Example>
    </>
  )
}

export default { title: 'Toggles and numbers', group: 'Choices', Examples } satisfies GallerySection
