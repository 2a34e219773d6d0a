import { useState } from 'react'

import {
  Button,
  ConfirmActionPopup,
  CreateGroupDialog,
  PageSidePanel,
  PageSidePanelItem,
  PageSidePanelSection,
  Slider,
  Switch,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

function Examples() {
  const [isPanelOpen, setIsPanelOpen] = useState(false)
  const [isDialogOpen, setIsDialogOpen] = useState(false)
  return (
    <>
      <Example title="Side panel">
        <Button variant="outline" data-shot="panel" onClick={() => setIsPanelOpen(true)}>
          Open the panel
        </Button>
        <PageSidePanel
          open={isPanelOpen}
          onClose={() => setIsPanelOpen(false)}
          title="Model settings"
          footer={
            <Button className="w-full" onClick={() => setIsPanelOpen(false)}>
              Done
            </Button>
          }
        >
          <PageSidePanelSection
            title="Answers"
            actions={
              <Button variant="ghost" size="xs">
                Reset
              </Button>
            }
          >
            <PageSidePanelItem title="Temperature" description="Higher is bolder." action="0.7">
              <Slider aria-label="Temperature" defaultValue={[70]} />
            </PageSidePanelItem>
            <PageSidePanelItem
              title="Stream"
              description="Show the answer while it is written."
              action={<Switch aria-label="Stream" defaultChecked />}
            />
          </PageSidePanelSection>
        </PageSidePanel>
      </Example>
      <Example title="Dialogs that come ready">
        <Button
          variant="outline"
          data-shot="confirm"
          onClick={() =>
            ConfirmActionPopup.show({
              title: 'Delete the backup?',
              content: 'It cannot be brought back.',
              danger: true,
              action: () => wait(1500),
            })
          }
        >
          Confirm an action
        </Button>
        <Button variant="outline" data-shot="group" onClick={() => setIsDialogOpen(true)}>
          New group
        </Button>
        <CreateGroupDialog
          open={isDialogOpen}
          onOpenChange={setIsDialogOpen}
          title="New group"
          submitLabel="Add"
          namePlaceholder="Name of the group"
          nameRequiredMessage="Give the group a name"
          errorMessage="The group was not created"
          onCreate={async (name) => {
            await wait(600)
            if (name === 'Work') throw new Error('There is one called Work')
            setIsDialogOpen(false)
          }}
        />
      </Example>
    </>
  )
}

export default { title: 'Side panels', group: 'Overlays', Examples } satisfies GallerySection
