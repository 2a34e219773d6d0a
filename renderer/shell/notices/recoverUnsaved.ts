import { toast } from '@renderer/components/kit'
import { describePlace } from '@renderer/hooks/fileEdit'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

let hasRecovered = false

/** Once, as the page begins: later, the texts of this very page would be among them. */
export function recoverUnsaved(): void {
  if (hasRecovered) return
  hasRecovered = true
  ipcApi.request('notes.recover_unsaved').then(
    (notes) => {
      // It stays until somebody is there to read it: the words are missing where they were written.
      for (const note of notes) toast.info({ timeout: 0, title: describePlace(note) })
    },
    (error: unknown) => tellFailure(error, 'common.save_failed', 'Unsaved texts could not be stored'),
  )
}
