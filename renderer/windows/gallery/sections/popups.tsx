import { useState } from 'react'

import {
  Button,
  type ConfirmProps,
  ContentPopup,
  createPopup,
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Input,
  popup,
  type PopupComponentProps,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

function AskNameDialog({ open, resolve }: PopupComponentProps<string>) {
  const [name, setName] = useState('')
  return (
    <Dialog open={open} onOpenChange={(next) => next || resolve()}>
      <DialogContent size="sm">
        <DialogHeader>
          <DialogTitle>Name of the folder</DialogTitle>
        </DialogHeader>
        <form
          className="grid gap-4"
          onSubmit={(event) => {
            event.preventDefault()
            resolve(name)
          }}
        >
          <Input aria-label="Name" value={name} onChange={(event) => setName(event.target.value)} />
          <DialogFooter>
            <Button type="submit" variant="emphasis" disabled={!name.trim()}>
              Create
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

const askName = createPopup(AskNameDialog)

const questions: [name: string, type: keyof typeof popup, props: ConfirmProps][] = [
  [
    'confirm',
    'confirm',
    {
      title: 'Restart now?',
      content: 'Answers that are still being written will be stopped.',
      okText: 'Restart',
    },
  ],
  [
    'danger',
    'confirm',
    {
      title: 'Delete 3 assistants?',
      content: 'Their topics stay and are listed as unlinked.',
      okButtonProps: { danger: true },
    },
  ],
  ['info', 'info', { title: 'Backup finished', content: '1.2 GB in 48 seconds.', okText: 'OK' }],
  ['warning', 'warning', { title: 'Disk almost full', content: 'Less than 500 MB are free.', okText: 'OK' }],
  [
    'error',
    'error',
    { title: 'The key was refused', content: 'The provider answered: 401 Unauthorized', okText: 'OK' },
  ],
]

function Examples() {
  const [answer, setAnswer] = useState('none yet')
  return (
    <>
      <Example title="Questions and messages" note="Asked from any code: await popup.confirm({ … })">
        {questions.map(([name, type, props]) => (
          <Button
            key={name}
            variant="outline"
            data-shot={name}
            onClick={async () => setAnswer(String(await popup[type](props)))}
          >
            {name}
          </Button>
        ))}
        <output className="text-sm text-muted-foreground">Answer: {answer}</output>
      </Example>
      <Example title="Own dialogs that can be awaited">
        <Button variant="outline" onClick={async () => setAnswer(String(await askName.show()))}>
          Ask for a name
        </Button>
        <Button
          variant="outline"
          onClick={() =>
            ContentPopup.show({
              title: 'Release notes',
              width: 480,
              content: <p className="text-sm">Lists are put in order by dragging.</p>,
            })
          }
        >
          Show content
        </Button>
      </Example>
    </>
  )
}

export default { title: 'Popups', group: 'Overlays', Examples } satisfies GallerySection
