import { Button, toast, ToastItem } from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const later = (succeeds: boolean) =>
  new Promise<void>((resolve, reject) => {
    setTimeout(() => (succeeds ? resolve() : reject(new Error('The server did not answer'))), 1500)
  })

function Examples() {
  return (
    <>
      <Example title="Types" className="items-start">
        <ToastItem toast={{ key: 'a', type: 'info', title: 'A new version is ready' }} />
        <ToastItem toast={{ key: 'b', type: 'success', title: 'Saved' }} />
        <ToastItem
          toast={{
            key: 'c',
            type: 'warning',
            title: 'Disk almost full',
            description: 'Less than 500 MB are free on this disk.',
          }}
        />
        <ToastItem
          toast={{
            key: 'd',
            type: 'error',
            title: 'Could not load the sessions',
            description: 'The server did not answer',
          }}
        />
        <ToastItem toast={{ key: 'e', type: 'loading', title: 'Copying 12 files' }} />
      </Example>
      <Example title="In the window">
        <Button variant="outline" data-shot="open" onClick={() => toast.success('Saved')}>
          Success
        </Button>
        <Button variant="outline" onClick={() => toast.warning({ title: 'Stays until closed', timeout: 0 })}>
          Stays
        </Button>
        <Button variant="outline" onClick={() => toast.loading({ title: 'Copying', promise: later(true) })}>
          Ends well
        </Button>
        <Button variant="outline" onClick={() => toast.loading({ title: 'Copying', promise: later(false) })}>
          Ends badly
        </Button>
      </Example>
    </>
  )
}

export default { title: 'Toasts', group: 'Feedback', Examples } satisfies GallerySection
