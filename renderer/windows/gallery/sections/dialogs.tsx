import { useState } from 'react'

import {
  Button,
  ConfirmDialog,
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  FormDialog,
  Input,
  Label,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  UiDataSlot,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

function Examples() {
  const [isAsking, setIsAsking] = useState(false)
  const [isDeleting, setIsDeleting] = useState(false)
  const [name, setName] = useState<string>()

  const deleteSlowly = async () => {
    setIsDeleting(true)
    await new Promise((resolve) => setTimeout(resolve, 1000))
    setIsDeleting(false)
  }

  return (
    <>
      <Example title="Dialog" note="Menus and lists that open inside are drawn in the panel.">
        <Dialog>
          <DialogTrigger asChild>
            <UiDataSlot>
              <Button variant="outline" data-shot="open">
                New assistant
              </Button>
            </UiDataSlot>
          </DialogTrigger>
          <DialogContent>
            <DialogHeader>
              <DialogTitle>New assistant</DialogTitle>
              <DialogDescription>A name and a model are enough to begin.</DialogDescription>
            </DialogHeader>
            <div className="grid gap-4">
              <div className="grid gap-2">
                <Label htmlFor="assistant-name" required>
                  Name
                </Label>
                <Input id="assistant-name" defaultValue="Editor" />
              </div>
              <div className="grid gap-2">
                <Label htmlFor="assistant-model">Model</Label>
                <Select defaultValue="large">
                  <SelectTrigger id="assistant-model" className="w-full">
                    <SelectValue />
                  </SelectTrigger>
                  <SelectContent>
                    <SelectItem value="small">Small and quick</SelectItem>
                    <SelectItem value="large">Large and thorough</SelectItem>
                  </SelectContent>
                </Select>
              </div>
            </div>
            <DialogFooter className="sm:justify-between">
              <DropdownMenu>
                <DropdownMenuTrigger asChild>
                  <UiDataSlot>
                    <Button variant="ghost">More</Button>
                  </UiDataSlot>
                </DropdownMenuTrigger>
                <DropdownMenuContent align="start">
                  <DropdownMenuItem>Import from file</DropdownMenuItem>
                  <DropdownMenuItem>Copy an existing one</DropdownMenuItem>
                </DropdownMenuContent>
              </DropdownMenu>
              <div className="flex gap-2">
                <DialogClose asChild>
                  <UiDataSlot>
                    <Button variant="outline">Cancel</Button>
                  </UiDataSlot>
                </DialogClose>
                <Button variant="emphasis">Create</Button>
              </div>
            </DialogFooter>
          </DialogContent>
        </Dialog>
      </Example>
      <Example title="Form dialog" note="One button does it; while it is at work the dialog stays.">
        <Button variant="outline" data-shot="form" onClick={() => setName('Draft')}>
          Rename topic
        </Button>
        <FormDialog
          open={name !== undefined}
          title="Rename topic"
          submitLabel="Rename"
          canSubmit={Boolean(name?.trim())}
          error={name === 'Work' && 'There is one called Work.'}
          onSubmit={() => setName(undefined)}
          onClose={() => setName(undefined)}
        >
          <Input aria-label="Name" value={name ?? ''} onChange={(event) => setName(event.target.value)} />
        </FormDialog>
      </Example>
      <Example title="Sizes">
        {(['sm', 'default', 'lg', 'xl'] as const).map((size) => (
          <Dialog key={size}>
            <DialogTrigger asChild>
              <UiDataSlot>
                <Button variant="outline">{size}</Button>
              </UiDataSlot>
            </DialogTrigger>
            <DialogContent size={size}>
              <DialogHeader>
                <DialogTitle>Size {size}</DialogTitle>
                <DialogDescription>
                  Closes by Escape, by the cross and by a press beside it.
                </DialogDescription>
              </DialogHeader>
            </DialogContent>
          </Dialog>
        ))}
      </Example>
      <Example title="Confirm dialog">
        <Button variant="outline" data-shot="confirm" onClick={() => setIsAsking(true)}>
          Delete topic
        </Button>
        <ConfirmDialog
          open={isAsking}
          onOpenChange={setIsAsking}
          title="Delete this topic?"
          description="Its 48 messages will be deleted with it. This cannot be undone."
          confirmText="Delete"
          destructive
          confirmLoading={isDeleting}
          onConfirm={deleteSlowly}
        />
      </Example>
    </>
  )
}

export default { title: 'Dialogs', group: 'Overlays', Examples } satisfies GallerySection
