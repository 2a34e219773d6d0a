import { CopyIcon, FolderIcon, MoreHorizontalIcon, PencilIcon, PinIcon, TrashIcon } from 'lucide-react'
import { useState } from 'react'

import {
  Button,
  ContextMenu,
  ContextMenuCheckboxItem,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuItemContent,
  ContextMenuSeparator,
  ContextMenuSub,
  ContextMenuSubContent,
  ContextMenuSubTrigger,
  ContextMenuTrigger,
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
  UiDataSlot,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

function Examples() {
  const [isPinned, setIsPinned] = useState(true)
  const [order, setOrder] = useState('time')
  const [chosen, setChosen] = useState('nothing')
  return (
    <>
      <Example title="Dropdown menu">
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <UiDataSlot>
              <Button variant="outline" data-shot="dropdown">
                <MoreHorizontalIcon aria-hidden />
                Topic
              </Button>
            </UiDataSlot>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="start" className="w-52">
            <DropdownMenuItem onSelect={() => setChosen('rename')}>
              <ContextMenuItemContent icon={<PencilIcon />} shortcut="F2">
                Rename
              </ContextMenuItemContent>
            </DropdownMenuItem>
            <DropdownMenuItem onSelect={() => setChosen('copy')}>
              <ContextMenuItemContent icon={<CopyIcon />}>Duplicate</ContextMenuItemContent>
            </DropdownMenuItem>
            <DropdownMenuItem disabled>
              <ContextMenuItemContent icon={<FolderIcon />}>Move to folder</ContextMenuItemContent>
            </DropdownMenuItem>
            <DropdownMenuSeparator />
            <DropdownMenuCheckboxItem checked={isPinned} onCheckedChange={setIsPinned}>
              Pinned
            </DropdownMenuCheckboxItem>
            <DropdownMenuSub>
              <DropdownMenuSubTrigger inset>Sort by</DropdownMenuSubTrigger>
              <DropdownMenuSubContent>
                <DropdownMenuRadioGroup value={order} onValueChange={setOrder}>
                  <DropdownMenuRadioItem value="time">Last message</DropdownMenuRadioItem>
                  <DropdownMenuRadioItem value="name">Name</DropdownMenuRadioItem>
                </DropdownMenuRadioGroup>
              </DropdownMenuSubContent>
            </DropdownMenuSub>
            <DropdownMenuSeparator />
            <DropdownMenuItem variant="destructive" onSelect={() => setChosen('delete')}>
              <ContextMenuItemContent icon={<TrashIcon />} shortcut="Del">
                Delete
              </ContextMenuItemContent>
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
        <output className="text-sm text-muted-foreground">Chosen: {chosen}</output>
      </Example>
      <Example title="Context menu">
        <ContextMenu>
          <ContextMenuTrigger asChild>
            <UiDataSlot>
              <div
                data-shot="context"
                data-shot-by="contextmenu"
                className="flex h-24 w-72 items-center justify-center rounded-lg border border-dashed text-sm text-muted-foreground"
              >
                Right click here
              </div>
            </UiDataSlot>
          </ContextMenuTrigger>
          <ContextMenuContent className="w-52">
            <ContextMenuItem onSelect={() => setChosen('rename')}>
              <ContextMenuItemContent icon={<PencilIcon />} shortcut="F2">
                Rename
              </ContextMenuItemContent>
            </ContextMenuItem>
            <ContextMenuCheckboxItem checked={isPinned} onCheckedChange={setIsPinned}>
              <ContextMenuItemContent icon={<PinIcon />}>Pinned</ContextMenuItemContent>
            </ContextMenuCheckboxItem>
            <ContextMenuSub>
              <ContextMenuSubTrigger inset>Export</ContextMenuSubTrigger>
              <ContextMenuSubContent>
                <ContextMenuItem>Markdown</ContextMenuItem>
                <ContextMenuItem>Word</ContextMenuItem>
              </ContextMenuSubContent>
            </ContextMenuSub>
            <ContextMenuSeparator />
            <ContextMenuItem variant="destructive" onSelect={() => setChosen('delete')}>
              <ContextMenuItemContent icon={<TrashIcon />}>Delete</ContextMenuItemContent>
            </ContextMenuItem>
          </ContextMenuContent>
        </ContextMenu>
      </Example>
    </>
  )
}

export default { title: 'Menus', group: 'Overlays', Examples } satisfies GallerySection
