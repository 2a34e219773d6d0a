import type { NoteServiceDocument } from '@shared/ipc/noteServices'

/**
 * One service that takes notes: gives the way to send one there, or nothing when something is missing that the user
 * must enter first. A refusal is thrown, with what the service says.
 */
export type NoteService = (get: ReadText) => ((document: NoteServiceDocument) => Promise<void>) | undefined

/** The settings below "data.integration.". */
type ReadText = (
  key:
    | 'joplin.token'
    | 'joplin.url'
    | 'notion.api_key'
    | 'notion.database_id'
    | 'notion.page_name_key'
    | 'siyuan.api_url'
    | 'siyuan.box_id'
    | 'siyuan.root_path'
    | 'siyuan.token'
    | 'yuque.repo_id'
    | 'yuque.token',
) => string

export const joinSections = ({ sections }: NoteServiceDocument): string =>
  sections.map(({ markdown }) => markdown).join('\n\n')
