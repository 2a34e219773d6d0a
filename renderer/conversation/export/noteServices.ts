import type { NoteServiceDocument, NoteServiceId } from '@shared/ipc/noteServices'

import { toast } from '@renderer/components/kit'
import { stripCitationMarkers } from '@renderer/components/message/citations/markers'
import i18n from '@renderer/i18n'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { openRoute } from '@renderer/services/openRoute'
import { preferenceService } from '@renderer/services/PreferenceService'
import { tellFailure } from '@renderer/services/tellFailure'

import {
  type ExportedMessage,
  getThinkingContent,
  messagesToMarkdown,
  messageToMarkdown,
} from './messageMarkdown'
import { getExportState, setExportingState } from './saveMarkdown'

/** What goes to a service that keeps notes. */
interface ExportedDocument {
  title: string
  content: { markdown: string } | { messages: readonly ExportedMessage[] }
  /** The text begins with the title, unless the service shows it by itself. */
  hasHeading: boolean
}

const SHOWS_TITLE: ReadonlySet<NoteServiceId> = new Set(['joplin', 'notion'])

async function toSections(
  service: NoteServiceId,
  { title, content, hasHeading }: ExportedDocument,
): Promise<NoteServiceDocument['sections']> {
  const heading = hasHeading && { markdown: `# ${title}` }
  if ('markdown' in content) {
    return [...(heading && !SHOWS_TITLE.has(service) ? [heading] : []), { markdown: content.markdown }]
  }
  const { messages } = content
  const { notion, joplin } = await preferenceService.getMultiple({
    notion: 'data.integration.notion.export_reasoning',
    joplin: 'data.integration.joplin.export_reasoning',
  })
  if (service !== 'notion') {
    const markdown = await messagesToMarkdown(messages, service === 'joplin' && joplin)
    return [...(heading && !SHOWS_TITLE.has(service) ? [heading] : []), { markdown }]
  }
  // Each message is a section of its own, so that its reasoning can be folded below its heading.
  const sections: NoteServiceDocument['sections'] = heading ? [heading] : []
  for (const message of messages) {
    sections.push({
      markdown: await messageToMarkdown(message),
      ...(notion && { reasoning: stripCitationMarkers(getThinkingContent(message)) }),
    })
  }
  return sections
}

/** Tells the user what came of it; true when the text has arrived. */
export async function exportToNoteService(
  service: NoteServiceId,
  makeDocument: () => ExportedDocument | Promise<ExportedDocument>,
): Promise<boolean> {
  if (getExportState()) {
    toast.warning(i18n.t('message.warn.export.exporting'))
    return false
  }
  setExportingState(true)
  const { promise, resolve } = Promise.withResolvers<void>()
  const progress =
    service === 'notion'
      ? toast.loading({ title: i18n.t('message.loading.notion.exporting_progress'), promise })
      : undefined
  try {
    const document = await makeDocument()
    const answer = await ipcApi.request('export.to_note_service', {
      service,
      document: {
        title: document.title,
        sections: await toSections(service, document),
        reasoningTitle: i18n.t('common.reasoning_content'),
      },
    })
    if (answer.outcome === 'unconfigured') {
      const key = service === 'notion' ? 'no_api_key' : 'no_config'
      toast.error({
        title: i18n.t(`message.error.${service}.${key}`),
        onClick: () => openRoute('/settings/notes'),
      })
    } else if (answer.outcome === 'refused') {
      toast.error(
        formatErrorMessageWithPrefix(
          { kind: 'service', message: answer.reason },
          i18n.t(`message.error.${service}.export`),
        ),
      )
    } else {
      toast.success(i18n.t(`message.success.${service}.export`))
    }
    return answer.outcome === 'done'
  } catch (error) {
    tellFailure(error, `message.error.${service}.export`, `Failed to export to ${service}:`)
    return false
  } finally {
    if (progress) toast.closeToast(progress)
    resolve()
    setExportingState(false)
  }
}
