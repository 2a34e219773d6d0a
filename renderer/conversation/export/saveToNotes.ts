import { toast } from '@renderer/components/kit'
import { storeImage } from '@renderer/components/rich-editor/images/storeImage'
import { saveAsNote } from '@renderer/hooks/notes/notesFolder'
import i18n from '@renderer/i18n'
import { tellFailure } from '@renderer/services/tellFailure'

/** As a new note in the notes folder; tells the user what came of it. */
export async function exportToNotes(
  makeNote: () => Promise<[title: string, markdown: string]>,
): Promise<void> {
  try {
    const [title, markdown] = await makeNote()
    await saveAsNote(title, await keepPictures(markdown))
    toast.success(i18n.t('notes.saved'))
  } catch (error) {
    tellFailure(error, 'chat.topics.export.failed')
  }
}

const WITHIN_TEXT = /(?<=\]\(<)data:image\/[^>]+(?=>\)$)/gm

/** Notes are stored at every letter, so pictures that lie in the text itself become files. */
async function keepPictures(markdown: string): Promise<string> {
  const kept = new Map<string, string>()
  for (const address of new Set(markdown.match(WITHIN_TEXT))) {
    const picture = await (await fetch(address)).blob()
    const { src } = await storeImage(new File([picture], 'picture', { type: picture.type }), 'Picture')
    kept.set(address, src)
  }
  return markdown.replaceAll(WITHIN_TEXT, (address) => kept.get(address)!)
}
