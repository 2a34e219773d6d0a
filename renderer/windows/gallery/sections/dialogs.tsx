import {
  Button,
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
  UiDataSlot,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

function Examples() {
  return (
    <Example title="Dialog">
      <Dialog>
        <DialogTrigger asChild>
          <UiDataSlot>
            <Button variant="outline" data-shot="open">
              Rename topic
            </Button>
          </UiDataSlot>
        </DialogTrigger>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Rename topic</DialogTitle>
            <DialogDescription>The new name shows in the list and in exports.</DialogDescription>
          </DialogHeader>
          <DialogFooter>
            <DialogClose asChild>
              <UiDataSlot>
                <Button variant="outline">Cancel</Button>
              </UiDataSlot>
            </DialogClose>
            <Button variant="emphasis">Rename</Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </Example>
  )
}

export default { title: 'Dialogs', group: 'Overlays', Examples } satisfies GallerySection
