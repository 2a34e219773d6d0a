import { MaximizeIcon, PanelLeftIcon, PanelRightIcon, PinIcon, PlusIcon, SettingsIcon } from 'lucide-react'
import { useState } from 'react'

import {
  Badge,
  Button,
  Divider,
  MenuDivider,
  MenuItem,
  MenuList,
  NarrowLayout,
  NavbarCenter,
  NavbarHeader,
  NavbarIcon,
  PageHeader,
  Separator,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

function Examples() {
  const [isOpen, setIsOpen] = useState(true)
  const [page, setPage] = useState('Models')
  return (
    <>
      <Example title="Top bar" className="rounded-xl border px-2">
        <NavbarHeader>
          <NavbarIcon
            tone="conversation"
            active={isOpen}
            aria-pressed={isOpen}
            aria-label="List of topics"
            onClick={() => setIsOpen(!isOpen)}
          >
            <PanelLeftIcon aria-hidden />
          </NavbarIcon>
          <NavbarCenter className="px-2 text-sm">Travel plans</NavbarCenter>
          <NavbarIcon aria-label="Pin">
            <PinIcon aria-hidden />
          </NavbarIcon>
          <NavbarIcon tone="conversation" aria-label="Enlarge">
            <MaximizeIcon aria-hidden />
          </NavbarIcon>
          <NavbarIcon tone="conversation" aria-label="Side panel">
            <PanelRightIcon aria-hidden />
          </NavbarIcon>
        </NavbarHeader>
      </Example>
      <Example title="Column with a header and rows" className="items-start gap-6">
        <div className="w-56 rounded-xl border bg-card p-2">
          <PageHeader
            title="Settings of this very long name"
            className="px-2"
            action={
              <Button variant="ghost" size="icon-sm" aria-label="Add">
                <PlusIcon aria-hidden />
              </Button>
            }
          />
          <MenuList className="mt-1">
            {['General', 'Models', 'Search'].map((name) => (
              <MenuItem
                key={name}
                label={name}
                icon={<SettingsIcon aria-hidden />}
                suffix={name === 'Models' ? '12' : undefined}
                active={name === page}
                onClick={() => setPage(name)}
              />
            ))}
            <MenuDivider />
            <MenuItem label="Disabled" icon={<SettingsIcon aria-hidden />} disabled />
          </MenuList>
        </div>
        <div className="w-64">
          <PageHeader title="With a line below" bordered action={<Badge variant="outline">3</Badge>} />
          <Divider />
          <p className="text-sm text-muted-foreground">A divider has room around it …</p>
          <Divider />
          <div className="flex h-6 items-center gap-3 text-sm">
            <span>Flush</span>
            <Separator orientation="vertical" />
            <span>on both sides</span>
          </div>
        </div>
      </Example>
      <Example title="Narrow layout" className="block bg-muted py-3">
        <NarrowLayout narrowMode withSidePadding>
          <p className="rounded-lg bg-card p-3 text-sm">The column in which a conversation stands.</p>
        </NarrowLayout>
      </Example>
    </>
  )
}

export default { title: 'Page frames', group: 'Layout', Examples } satisfies GallerySection
