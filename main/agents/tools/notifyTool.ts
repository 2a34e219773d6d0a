import { z } from 'zod'

import { defineTool } from '../../ai/tools/toolServer'
import { application } from '../../core/application'
import type { SessionContext } from '../settings/SessionContext'
import { resolveWorkspaceFile } from './workspaceFile'

/** Lets an agent speak up in its chats without being asked. */
export const createNotifyTool = ({ agent, session }: SessionContext) =>
  defineTool({
    name: 'notify',
    description:
      'Send the user a message, a file of the workspace, or both: to the chat in which you are talking, otherwise through all chat channels that are connected to you.',
    input: z.object({
      message: z.string().trim().default(''),
      file_path: z.string().trim().default('').describe('Relative to the workspace'),
      channel_id: z.string().optional().describe('To all chats of this channel instead'),
    }),
    async call({ message, file_path: requested, channel_id: channelId }) {
      if (!message && !requested) throw new Error("Provide 'message', 'file_path', or both for notify")
      const channels = application.get('ChannelManager')
      if (
        !channels.getAgentAdapters(agent.id).some((adapter) => !channelId || adapter.channelId === channelId)
      ) {
        return 'No connected channels found. Configure at least one channel in settings.'
      }
      const found = requested ? await resolveWorkspaceFile(session.workspace.path, requested) : undefined
      const file = found && {
        filename: found.filename,
        data: found.content.toString('base64'),
        media_type: found.mediaType,
        size: found.content.length,
      }
      const { messages, files, failures } = await channels.notify(
        { agentId: agent.id, sessionId: session.id, channelId },
        { message, file },
      )
      const text = [
        message && `Message sent to ${messages} chat(s).`,
        file && `File "${file.filename}" sent to ${files} chat(s).`,
        failures.length > 0 && `Errors: ${failures.join('; ')}`,
      ]
      return {
        content: [{ type: 'text', text: text.filter(Boolean).join(' ') }],
        isError: messages + files === 0,
      }
    },
  })
