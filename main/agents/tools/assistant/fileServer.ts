import { constants } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { z } from 'zod'

import {
  READ_FILE_DESCRIPTION,
  readFile,
  readFileInputSchema,
  readFileModelOutput,
} from '../../../ai/tools/builtin/readFile'
import { validatePath } from '../../../ai/tools/filesystem/validatePath'
import { createToolServer, defineTool } from '../../../ai/tools/toolServer'
import { application } from '../../../core/application'
import { isNodeError, isPathInside, normalizeForComparison } from '../../../core/fs'
import { loggerService } from '../../../core/logger'
import { agentSessionMessageService } from '../../../data/agent/AgentSessionMessageService'
import {
  type AssistantFileAttachment,
  collectAssistantFileAttachments,
} from '../../../files/assistantAttachments'
import { isMissing } from '../../../files/pathGuards'
import { moveToTrash } from '../../../files/trash'
import type { SessionContext } from '../../settings/SessionContext'

const logger = loggerService.withContext('AssistantFiles')

/** The files of the conversation, and the trash for those of the workspace. */
export function createAssistantFileServer({ session }: SessionContext) {
  const attachments = () => listSessionAttachments(session.id)
  const workspace = session.workspace.path
  return createToolServer('assistant-files', [
    defineTool({
      name: 'read_file',
      description: READ_FILE_DESCRIPTION,
      input: readFileInputSchema,
      call: async (input, { signal }) =>
        readFileModelOutput(await readFile(input, { attachments: attachments() }, signal)).value,
    }),
    defineTool({
      name: 'save_attachment',
      description:
        'Save a file that the user attached to the conversation in the workspace. It never replaces a file.',
      input: z.object({
        filename: z
          .string()
          .trim()
          .min(1)
          .max(512)
          .describe('Name of the attached file, as the conversation gives it'),
        output_path: OutputPathSchema.describe('Where to save it, relative to the workspace'),
      }),
      call: ({ filename, output_path }) =>
        answer(async () => ({
          path: await saveAttachmentToWorkspace(attachments(), filename, workspace, output_path),
        })),
    }),
    defineTool({
      name: 'move_to_trash',
      description:
        "Move a file or folder of the workspace to the system's trash, from where the user can take it back.",
      input: z.object({ path: z.string().trim().min(1).max(4096).describe('Relative to the workspace') }),
      call: ({ path }) => answer(() => moveWorkspaceItemToTrash(workspace, path)),
    }),
  ])
}

/** Why something was refused stands in the log: a model could learn from it how to get around it. */
async function answer(work: () => Promise<object>): Promise<string> {
  try {
    return JSON.stringify(await work())
  } catch (cause) {
    logger.error('Tool error', { error: cause })
    throw new Error('Tool execution failed', { cause })
  }
}

const OutputPathSchema = z
  .string()
  .trim()
  .min(1)
  .max(4096)
  .refine((text) => !/^(?:[/\\]|[a-z]:)/i.test(text), 'Output path must be workspace-relative')
  .refine(
    (text) => !text.split(/[/\\]/).includes('..'),
    'Output path must not traverse outside the workspace',
  )
  .refine((text) => !/[<>:"|?*]/.test(text), 'Output path contains characters invalid in Windows filenames')

function listSessionAttachments(sessionId: string): AssistantFileAttachment[] {
  const messages: {
    parts: ReturnType<typeof agentSessionMessageService.getSessionMessage>['data']['parts']
  }[] = []
  let cursor: string | undefined
  do {
    const page = agentSessionMessageService.listSessionMessages(sessionId, { limit: 200, cursor })
    for (const { role, data } of page.items) if (role === 'user') messages.push({ parts: data.parts })
    cursor = page.nextCursor
  } while (cursor)
  return collectAssistantFileAttachments(messages.toReversed())
}

async function saveAttachmentToWorkspace(
  attachments: readonly AssistantFileAttachment[],
  filename: string,
  workspace: string,
  outputPath: string,
): Promise<string> {
  const attachment = attachments.find(({ handle }) => handle === filename)
  if (!attachment) {
    const handles = attachments.map(({ handle }) => handle).join(', ') || '(none)'
    throw new Error(`No attached file named "${filename}". Available: ${handles}`)
  }
  const target = await validatePath(outputPath, workspace)
  const parent = await fs.stat(path.dirname(target)).catch((cause: unknown) => {
    const state = isMissing(cause) ? 'does not exist' : 'is not accessible'
    throw new Error(`Attachment output directory ${state}: ${path.dirname(outputPath)}`, { cause })
  })
  if (!parent.isDirectory()) {
    throw new Error(`Attachment output parent is not a directory: ${path.dirname(outputPath)}`)
  }
  await application.get('FileManager').withTempCopy(attachment.fileEntryId, async (copy) => {
    if ((await validatePath(outputPath, workspace)) !== target) {
      throw new Error(`Attachment output path changed while being saved: ${outputPath}`)
    }
    await publish(copy, target).catch((cause: unknown) => {
      if (isNodeError(cause, 'EEXIST'))
        throw new Error(`Attachment output already exists: ${outputPath}`, { cause })
      logger.error('Failed to save attached file', { outputPath, error: cause })
      throw new Error(`Failed to save attached file: ${outputPath}`, { cause })
    })
  })
  return path.relative(await fs.realpath(workspace), target)
}

/** Whole or not at all, and never over a file: it takes its place by a link from a name that nobody else has. */
async function publish(source: string, target: string): Promise<void> {
  const staged = path.join(path.dirname(target), `.${crypto.randomUUID()}.tmp`)
  try {
    await fs.copyFile(source, staged, constants.COPYFILE_EXCL)
    await fs.link(staged, target).catch((error: unknown) => {
      if (isNodeError(error, 'EEXIST')) throw error
      // Some file systems have no links.
      return fs.copyFile(staged, target, constants.COPYFILE_EXCL)
    })
  } finally {
    await fs.rm(staged, { force: true })
  }
}

// ---- the trash ------------------------------------------------------------------------------------------

async function moveWorkspaceItemToTrash(workspace: string, requested: string) {
  const root = await fs.realpath(workspace)
  const target = path.resolve(root, requested)
  const resolved = await validatePath(requested, workspace)
  const reason = getProtectedTrashTargetReason(resolved, root)
  if (reason) throw new Error(`Refusing to move protected path to trash (${reason}): ${requested}`)
  const status = await fs.lstat(target).catch((cause: unknown) => {
    throw isMissing(cause) ? new Error(`Path not found: ${requested}`, { cause }) : cause
  })
  if (status.isSymbolicLink()) throw new Error(`Refusing to move a symbolic link to trash: ${requested}`)
  if (!status.isFile() && !status.isDirectory()) {
    throw new Error(`Path is not a regular file or directory: ${requested}`)
  }
  const [real, again] = await Promise.all([fs.realpath(target), fs.lstat(target)])
  const isSame = again.ino === status.ino && again.dev === status.dev
  if (!isSame || normalizeForComparison(real) !== normalizeForComparison(resolved)) {
    throw new Error(`Path changed while preparing to move it to trash: ${requested}`)
  }
  const isInTrash = await moveToTrash(target)
  const moved = {
    path: path.relative(root, resolved),
    type: status.isDirectory() ? 'directory' : 'file',
    destination: isInTrash ? 'trash' : 'deleted for good',
  }
  logger.info('Moved workspace item to operating-system trash', moved)
  return moved
}

/** A folder that holds one of these is as little to be thrown away as the place itself. */
function getProtectedTrashTargetReason(target: string, workspace: string): string | undefined {
  const holds = (place: string) => isPathInside(place, target)
  if (holds(workspace)) return 'the workspace'
  const places = {
    'the home folder': application.getPath('sys.home'),
    'the downloads folder': application.getPath('sys.downloads'),
    'the data of the application': application.getPath('app.userdata'),
    'the folder of the application': application.getPath('zentri.home'),
  }
  const own = [places['the data of the application'], places['the folder of the application']]
  if (own.some((place) => isPathInside(target, place) && !isPathInside(workspace, place))) {
    return 'the data of the application'
  }
  return Object.entries(places).find(([, place]) => holds(place))?.[0]
}
