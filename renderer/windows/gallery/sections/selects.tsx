import { useState } from 'react'

import {
  OptionSelect,
  Select,
  SelectContent,
  SelectDropdown,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectSeparator,
  SelectTrigger,
  type SelectTriggerProps,
  SelectValue,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

function ModeSelect({ shot, ...trigger }: SelectTriggerProps & { shot?: string }) {
  return (
    <Select defaultValue="ask" disabled={trigger.disabled}>
      <SelectTrigger aria-label="Permission mode" data-shot={shot} {...trigger}>
        <SelectValue placeholder="Choose" />
      </SelectTrigger>
      <SelectContent>
        <SelectGroup>
          <SelectLabel>Careful</SelectLabel>
          <SelectItem value="ask">Ask for approval</SelectItem>
          <SelectItem value="plan">Plan only</SelectItem>
        </SelectGroup>
        <SelectSeparator />
        <SelectGroup>
          <SelectLabel>Free</SelectLabel>
          <SelectItem value="edit">Accept edits</SelectItem>
          <SelectItem value="all" disabled>
            Full access
          </SelectItem>
        </SelectGroup>
      </SelectContent>
    </Select>
  )
}

const vaults = ['Work', 'Home', 'Archive'].map((name) => ({ id: name, name }))
const rows = Array.from({ length: 2000 }, (_, index) => ({ id: String(index), name: `Row ${index + 1}` }))

const minutes = Array.from({ length: 60 }, (_, minute) => ({
  value: String(minute),
  label: String(minute).padStart(2, '0'),
}))

function Examples() {
  const [minute, setMinute] = useState<string>()
  const [vault, setVault] = useState<string | null>(null)
  const [row, setRow] = useState<string | null>('700')
  return (
    <>
      <Example title="Select">
        <ModeSelect shot="open" />
        <ModeSelect size="sm" />
        <ModeSelect aria-invalid />
        <ModeSelect disabled />
        <OptionSelect
          aria-label="Nothing chosen"
          value={minute}
          placeholder="Nothing chosen"
          options={minutes}
          onValueChange={setMinute}
        />
      </Example>
      <Example title="Records by their id" className="*:w-60">
        <div>
          <SelectDropdown
            items={vaults}
            selectedId={vault}
            onSelect={setVault}
            placeholder="Choose a vault"
            renderSelected={(item) => item.name}
            renderItem={(item) => item.name}
          />
        </div>
        <div data-shot="records">
          <SelectDropdown
            items={rows}
            selectedId={row}
            onSelect={setRow}
            placeholder="Choose a row"
            renderSelected={(item) => item.name}
            renderItem={(item) => item.name}
          />
        </div>
      </Example>
    </>
  )
}

export default { title: 'Selects', group: 'Choices', Examples } satisfies GallerySection
