import { CalculatorIcon, FileIcon, FolderIcon, GlobeIcon, SettingsIcon } from 'lucide-react'
import { useState } from 'react'

import {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  Input,
  InputGroup,
  InputGroupAddon,
  InputGroupButton,
  InputGroupInput,
  InputGroupText,
  SearchInput,
  SecretInput,
  TextareaCharCount,
  TextareaInput,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

function Examples() {
  const [search, setSearch] = useState('markdown')
  const [prompt, setPrompt] = useState('You answer in one paragraph and name your sources.')
  return (
    <>
      <Example title="Input" className="*:w-56">
        <Input aria-label="Empty" placeholder="Name of the assistant" />
        <Input aria-label="Filled" defaultValue="Editor" />
        <Input aria-label="Wrong" aria-invalid defaultValue="https//example" />
        <Input aria-label="Disabled" disabled defaultValue="Not now" />
      </Example>
      <Example title="Text area">
        <div className="relative w-96">
          <TextareaInput
            aria-label="Prompt"
            value={prompt}
            onValueChange={setPrompt}
            maxLength={200}
            className="pb-7"
          />
          <TextareaCharCount value={prompt} maxLength={200} />
        </div>
        <TextareaInput aria-label="With an error" hasError defaultValue="Too short" className="w-56" />
      </Example>
      <Example title="Search" className="*:w-56">
        <SearchInput
          aria-label="Search"
          placeholder="Search topics"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
          onClear={() => setSearch('')}
          clearLabel="Clear"
        />
        <SearchInput aria-label="Small" placeholder="Small" size="sm" />
        <SearchInput aria-label="Disabled" placeholder="Disabled" disabled />
        <SecretInput aria-label="API key" showLabel="Show API key" defaultValue="sk-1234" />
      </Example>
      <Example title="Input group" className="*:w-72">
        <InputGroup>
          <InputGroupAddon>
            <GlobeIcon aria-hidden />
          </InputGroupAddon>
          <InputGroupInput aria-label="Address" defaultValue="https://api.example.com" />
          <InputGroupAddon align="inline-end">
            <InputGroupButton>Check</InputGroupButton>
          </InputGroupAddon>
        </InputGroup>
        <InputGroup size="sm">
          <InputGroupInput aria-label="Time-out" defaultValue="30" />
          <InputGroupAddon align="inline-end">
            <InputGroupText>seconds</InputGroupText>
          </InputGroupAddon>
        </InputGroup>
      </Example>
      <Example title="Command list">
        <Command className="w-80 rounded-xl border bg-popover" label="Commands">
          <CommandInput placeholder="Type a command" />
          <CommandList>
            <CommandEmpty>No results</CommandEmpty>
            <CommandGroup heading="Open">
              <CommandItem>
                <FileIcon aria-hidden className="text-icon" />
                Last note
              </CommandItem>
              <CommandItem>
                <FolderIcon aria-hidden className="text-icon" />
                Knowledge base
              </CommandItem>
            </CommandGroup>
            <CommandGroup heading="Tools">
              <CommandItem>
                <CalculatorIcon aria-hidden className="text-icon" />
                Calculator
              </CommandItem>
              <CommandItem disabled>
                <SettingsIcon aria-hidden className="text-icon" />
                Settings
              </CommandItem>
            </CommandGroup>
          </CommandList>
        </Command>
      </Example>
    </>
  )
}

export default { title: 'Text fields', group: 'Fields', Examples } satisfies GallerySection
