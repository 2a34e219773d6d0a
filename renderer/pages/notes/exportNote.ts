import { NOTE_SERVICES, type NoteServiceId } from '@shared/ipc/noteServices'
import { beginsWithTitle } from '@shared/markdown/beginsWithTitle'

import { exportMarkdownContentAsFile, exportToNoteService, saveDocument } from '@renderer/conversation/export'
import { blobToDataUrl, getImageBlobFromSource } from '@renderer/services/images'
import { tellFailure } from '@renderer/services/tellFailure'

import { readNote } from './noteFiles'
import { toReadableText } from './toReadableText'
import type { NotesTreeNode } from './noteNodes'

/** Every way out of a note, in the order of the menu. */
export const NOTE_PLATFORMS = [
  { platform: 'markdown', labelKey: 'chat.topics.export.md.label' },
  { platform: 'docx', labelKey: 'chat.topics.export.word' },
  ...NOTE_SERVICES.map((platform) => ({ platform, labelKey: `chat.topics.export.${platform}` })),
] as const
export type NotePlatform = (typeof NOTE_PLATFORMS)[number]['platform']

interface NoteExport {
  node: Pick<NotesTreeNode, 'name' | 'externalPath'>
  platform: NotePlatform
}

type Export = (note: { name: string; text: string; path: string }) => Promise<unknown>

const toService =
  (service: NoteServiceId): Export =>
  ({ name, text }) =>
    exportToNoteService(service, () => {
      const markdown = toReadableText(text)
      return { title: name, content: { markdown }, hasHeading: !beginsWithTitle(markdown, name) }
    })

/** A picture that the program keeps: its name is its id. */
const KEPT_PICTURE = /\bfile:[^\s<>()"']*\/[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}\.\w+/gi

/** On another computer there is none of them. */
async function takePicturesAlong(text: string): Promise<string> {
  const pictures = new Map<string, string>()
  for (const address of new Set(text.match(KEPT_PICTURE))) {
    const picture = await getImageBlobFromSource(address).catch(() => undefined) // The note may have outlived it.
    if (picture) pictures.set(address, await blobToDataUrl(picture))
  }
  return text.replaceAll(KEPT_PICTURE, (address) => pictures.get(address) ?? address)
}

const EXPORTS: Record<NotePlatform, Export> = {
  markdown: async ({ name, text }) => exportMarkdownContentAsFile(name, await takePicturesAlong(text)),
  docx: ({ name, text, path }) => {
    const markdown = toReadableText(text)
    return saveDocument('export.word.from_markdown', {
      markdown: beginsWithTitle(markdown, name) ? markdown : `# ${name}\n\n${markdown}`,
      fileName: name,
      sourcePath: path,
    })
  },
  notion: toService('notion'),
  yuque: toService('yuque'),
  joplin: toService('joplin'),
  siyuan: toService('siyuan'),
}

/** Takes a note elsewhere; a failure is told to the user. */
export async function exportNote({ node: { name, externalPath }, platform }: NoteExport): Promise<void> {
  try {
    const text = await readNote(externalPath)
    await EXPORTS[platform]({ name, text, path: externalPath })
  } catch (error) {
    tellFailure(error, 'chat.topics.export.failed', `Failed to export note to ${platform}:`)
  }
}
