import { PinIcon, PlusIcon } from 'lucide-react'
import { useState } from 'react'

import { Button, DynamicVirtualList, EmojiIcon } from '@renderer/components/kit'
import { ModelSelectorRow, ModelTag, SelectorPanel, SelectorShell } from '@renderer/components/model-picker'

import { Example, type GallerySection } from '../section'

const names = ['Aurora', 'Birch', 'Cobalt', 'Dune', 'Ember', 'Fjord'].flatMap((name) =>
  ['Small', 'Medium', 'Large'].map((size) => `${name} ${size}`),
)

function Picker({ found }: { found?: string }) {
  const [chosen, setChosen] = useState('Birch Large')
  const [focused, setFocused] = useState('')
  const [text, setText] = useState(found ?? '')
  const [isOpen, setIsOpen] = useState(false)
  const shown = names.filter((name) => name.toLowerCase().includes(text.toLowerCase()))
  return (
    <SelectorShell
      open={isOpen}
      onOpenChange={setIsOpen}
      trigger={
        <Button variant="outline" data-shot={found ? 'found' : 'all'}>
          {chosen}
        </Button>
      }
      label="Choose a model"
    >
      <SelectorPanel
        search={{ value: text, onChange: setText, placeholder: 'Search for a model' }}
        bottomActions={[
          { label: 'Add a model', icon: <PlusIcon aria-hidden />, onClick: () => setIsOpen(false) },
        ]}
        listHeight={shown.length * 36}
      >
        <DynamicVirtualList list={shown} estimateSize={() => 36} role="listbox" aria-label="Models">
          {(name) => (
            <ModelSelectorRow
              selected={name === chosen}
              focused={name === focused}
              disabled={name === 'Dune Small'}
              showSelectedIndicator
              leading={<EmojiIcon emoji="🌲" size={24} />}
              trailing={<ModelTag tag="reasoning" />}
              actions={
                <Button variant="ghost" size="icon-sm" tabIndex={-1} aria-label={`Pin ${name}`}>
                  <PinIcon aria-hidden />
                </Button>
              }
              onPointerEnter={() => setFocused(name)}
              onSelect={() => {
                setChosen(name)
                setIsOpen(false)
              }}
            >
              {name}
            </ModelSelectorRow>
          )}
        </DynamicVirtualList>
      </SelectorPanel>
    </SelectorShell>
  )
}

const Examples = () => (
  <Example
    title="A picker"
    note="The frame takes the room there is; the list in it scrolls, the search field and the actions stay."
  >
    <Picker />
    <Picker found="fjord" />
  </Example>
)

export default { title: 'Pickers', group: 'Choices', Examples } satisfies GallerySection
